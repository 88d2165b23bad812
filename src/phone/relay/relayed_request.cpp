#include "phone/relay/relayed_request.h"

#include <algorithm>

#include "base/text.h"
#include "net/form.h"
#include "net/url.h"
#include "phone/request.h"

namespace phone {

namespace {

constexpr std::size_t max_path_length = 2000;
constexpr std::size_t max_header_length = 1000;
constexpr std::size_t max_response_bytes = 40 << 20;

// A request body that has arrived completely, as the relay delivers it.
class BufferedBody final : public net::BodyReader {
  public:
    explicit BufferedBody(std::string body) : body_(std::move(body)) {}
    ~BufferedBody() = default;
    std::string_view read() override { return std::exchange(is_read_, true) ? "" : std::string_view{body_}; }
    std::optional<std::string> read_all(std::size_t max_bytes, std::chrono::milliseconds) override {
        if (body_.size() > max_bytes) return std::nullopt;
        return std::move(body_);
    }
    void trust() override {}

  private:
    std::string body_;
    bool is_read_ = false;
};

bool is_printable(std::string_view text) {
    return std::ranges::none_of(text, [](unsigned char c) { return c < 0x20 || c == 0x7F; });
}

bool is_allowed_path(std::string_view path) {
    constexpr std::string_view folders[] = {"/api/", "/avatars/", "/project-icons/"};
    return std::ranges::any_of(folders, [&](auto folder) { return path.starts_with(folder); }) &&
           path.size() < max_path_length && path.find('\\') == std::string_view::npos &&
           net::percent_decode(path).find("..") == std::string::npos;
}

std::optional<net::Headers> headers_of(const Json& request) {
    const Json& sent_headers = base::member(request, "h");
    net::Headers headers;
    for (const char* const name :
         {"authorization", "x-file-name", "content-type", "x-tavrel-lang", "x-tavrel-audio"}) {
        const auto value = base::optional_text(sent_headers, name);
        if (!value || value->size() >= max_header_length) continue;
        if (!is_printable(*value)) return std::nullopt;
        headers.emplace_back(name, *value);
    }
    return headers;
}

net::ServerResponse handle_request(const RequestHandler& handler, const Json& request,
                                   const std::stop_token& stop) {
    const std::string_view target = base::text(request, "p");
    if (!is_allowed_path(target)) return json_response(Json{{"error", "Not found"}}, 404);
    auto body = net::decode_base64url(base::text(request, "b"));
    if (!body) return json_response(Json{{"error", "Bad body"}}, 400);
    auto headers = headers_of(request);
    std::optional<net::ServerResponse> answer;
    if (headers && is_printable(target)) {
        BufferedBody rest{std::move(*body)};
        const auto query_start = target.find('?');
        const std::string_view query =
            query_start == std::string_view::npos ? "" : target.substr(query_start + 1);
        answer = handler({.method = base::text_equals(request, "m", "POST") ? "POST" : "GET",
                          .target = std::string{target},
                          .path = net::percent_decode(target.substr(0, query_start)),
                          .query = std::string{query},
                          .headers = std::move(*headers),
                          .body_reader = &rest,
                          .peer = "127.0.0.1",
                          .stop = stop});
    }
    if (!answer) return json_response(Json{{"error", "Phone access is switched off on the computer"}}, 502);
    if (answer->body.size() > max_response_bytes)
        return json_response(Json{{"error", "Too large for the relay"}}, 413);
    return std::move(*answer);
}

std::string content_type_of(const net::ServerResponse& answer) {
    const std::string_view type = net::header(answer.headers, "Content-Type");
    const bool is_visible =
        std::ranges::all_of(type, [](char c) { return (' ' <= c && c <= '~') || c == '\t'; });
    return type.data() && is_visible ? std::string{type} : "application/octet-stream";
}

}  // namespace

std::string answer_relayed_request(const RequestHandler& handler, const Json& request,
                                   const std::stop_token& stop) {
    net::ServerResponse answer = handle_request(handler, request, stop);
    std::string text = base::serialize_json(
        {{"id", base::member(request, "id")}, {"s", answer.status}, {"ty", content_type_of(answer)}});
    // Appended by hand: the body may be long, and its characters need no escaping in JSON.
    text.back() = ',';
    text += "\"b\":\"";
    text += net::base64url(std::exchange(answer.body, {}));
    text += "\"}";
    return text;
}

}  // namespace phone

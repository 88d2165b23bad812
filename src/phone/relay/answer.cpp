#include "phone/relay/answer.h"

#include <algorithm>

#include "base/text.h"
#include "net/form.h"
#include "net/url.h"
#include "phone/request.h"

namespace phone {

namespace {

constexpr std::size_t longest_path = 2000;
constexpr std::size_t longest_header = 1000;
constexpr std::size_t largest_answer = 40 << 20;

// A request body that has arrived completely, as the relay delivers it.
class InHand final : public net::Arriving {
  public:
    explicit InHand(std::string body) : body_(std::move(body)) {}
    ~InHand() = default;
    std::string_view read() override { return std::exchange(is_read_, true) ? "" : std::string_view{body_}; }
    std::optional<std::string> read_all(std::size_t most, std::chrono::milliseconds) override {
        if (body_.size() > most) return std::nullopt;
        return std::move(body_);
    }
    void trust() override {}

  private:
    std::string body_;
    bool is_read_ = false;
};

bool is_plain(std::string_view text) {
    return std::ranges::none_of(text, [](unsigned char c) { return c < 0x20 || c == 0x7F; });
}

bool may_ask_for(std::string_view path) {
    constexpr std::string_view folders[] = {"/api/", "/avatars/", "/project-icons/"};
    return std::ranges::any_of(folders, [&](auto folder) { return path.starts_with(folder); }) &&
           path.size() < longest_path && path.find('\\') == std::string_view::npos &&
           net::percent_decode(path).find("..") == std::string::npos;
}

std::optional<net::Headers> headers_of(const Json& request) {
    const Json& given = base::member(request, "h");
    net::Headers headers;
    for (const char* const name :
         {"authorization", "x-file-name", "content-type", "x-tavrel-lang", "x-tavrel-audio"}) {
        const auto value = base::optional_text(given, name);
        if (!value || value->size() >= longest_header) continue;
        if (!is_plain(*value)) return std::nullopt;
        headers.emplace_back(name, *value);
    }
    return headers;
}

net::Answer carry_out(const Answering& answering, const Json& request, const std::stop_token& stop) {
    const std::string_view target = base::text(request, "p");
    if (!may_ask_for(target)) return json(Json{{"error", "Not found"}}, 404);
    auto body = net::read_base64_for_addresses(base::text(request, "b"));
    if (!body) return json(Json{{"error", "Bad body"}}, 400);
    auto headers = headers_of(request);
    std::optional<net::Answer> answer;
    if (headers && is_plain(target)) {
        InHand rest{std::move(*body)};
        const auto mark = target.find('?');
        const std::string_view query = mark == std::string_view::npos ? "" : target.substr(mark + 1);
        answer = answering({.method = base::is_text(request, "m", "POST") ? "POST" : "GET",
                            .target = std::string{target},
                            .path = net::percent_decode(target.substr(0, mark)),
                            .query = std::string{query},
                            .headers = std::move(*headers),
                            .rest = &rest,
                            .peer = "127.0.0.1",
                            .stop = stop});
    }
    if (!answer) return json(Json{{"error", "Phone access is switched off on the computer"}}, 502);
    if (answer->body.size() > largest_answer) return json(Json{{"error", "Too large for the relay"}}, 413);
    return std::move(*answer);
}

std::string type_of(const net::Answer& answer) {
    const std::string_view type = net::header(answer.headers, "Content-Type");
    const bool is_visible =
        std::ranges::all_of(type, [](char c) { return (' ' <= c && c <= '~') || c == '\t'; });
    return type.data() && is_visible ? std::string{type} : "application/octet-stream";
}

}  // namespace

std::string answer_relayed_request(const Answering& answering, const Json& request,
                                   const std::stop_token& stop) {
    net::Answer answer = carry_out(answering, request, stop);
    std::string text = base::write_json(
        {{"id", base::member(request, "id")}, {"s", answer.status}, {"ty", type_of(answer)}});
    // Appended by hand: the body may be long, and its characters need no escaping in JSON.
    text.back() = ',';
    text += "\"b\":\"";
    text += net::base64_for_addresses(std::exchange(answer.body, {}));
    text += "\"}";
    return text;
}

}  // namespace phone

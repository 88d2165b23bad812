#include "phone/router.h"

#include "archives/archives.h"
#include "base/text.h"
#include "phone/addresses.h"
#include "phone/devices.h"
#include "programs/temporary_folder.h"

namespace phone {

namespace {

constexpr std::size_t max_body_bytes = 64 * 1024;
constexpr std::chrono::seconds body_timeout{30};
constexpr std::size_t min_compressed_bytes = 1400;  // less fits into one packet uncompressed

constexpr std::string_view encrypted_only_message =
    "Phone access now runs only through Tavrel's encrypted connection. On the computer open Settings › Phone "
    "and scan the new QR code. / Telefon se teď připojuje jen přes šifrované spojení Tavrel. Na počítači "
    "otevřete Nastavení › Telefon a naskenujte nový QR kód.";

constexpr std::string_view not_paired = "Telefon není spárovaný nebo byl zablokován.";

std::string_view path_of(const net::ServerRequest& request) {
    const std::string_view target = request.target;
    return target.substr(0, target.find('?'));
}

bool is_cross_origin(const net::ServerRequest& request) {
    const std::string_view origin = request.header("Origin");
    const std::size_t host = origin.find("://");
    return !origin.empty() &&
           (host == std::string_view::npos ||
            base::ascii_lower(origin.substr(host + 3)) != base::ascii_lower(request.header("Host")));
}

Json read_body(const std::optional<std::string>& body) {
    return body ? base::parse_json(*body).value_or(nullptr) : nullptr;
}

bool is_text(std::string_view type) {
    return type.starts_with("text/") || type.starts_with("application/json") || type.starts_with("image/svg");
}

// Compresses long texts, because the phone may have a slow connection.
void compress(net::ServerResponse& answer, const net::ServerRequest& request) {
    if (answer.body.size() < min_compressed_bytes || !is_text(net::header(answer.headers, "Content-Type")) ||
        request.header("Accept-Encoding").find("gzip") == std::string_view::npos)
        return;
    answer.body = archives::module().pack_gzip(answer.body);
    answer.headers.emplace_back("Content-Encoding", "gzip");
}

}  // namespace

net::ServerResponse Router::handle(const net::ServerRequest& request) {
    net::ServerResponse answer;
    try {
        answer = dispatch(request);
    } catch (const std::exception& failure) {
        answer = error_response(failure.what());
    }
    compress(answer, request);
    answer.headers.emplace_back("X-Content-Type-Options", "nosniff");
    answer.headers.emplace_back("Referrer-Policy", "no-referrer");
    if (net::header(answer.headers, "Content-Type").starts_with("text/html"))
        answer.headers.emplace_back("Content-Security-Policy", pages_.policy());
    return answer;
}

net::ServerResponse Router::dispatch(const net::ServerRequest& request) {
    const std::string_view path = path_of(request);
    const bool is_get = request.method == "GET";
    if (!is_allowed_peer(request.peer)) {
        if (is_get && !request.target.starts_with("/api")) return Pages::encrypted_only_page();
        return error_response(encrypted_only_message, 403);
    }
    if (request.method == "POST" && path == "/api/pair") return pair(request);
    if (is_get) {
        if (auto file = pages_.find(path)) return std::move(*file);
    }
    try {
        if (!is_paired(request)) return error_response(not_paired, 401);
    } catch (const Failure&) {
        // The list of phones can't be read. No 401: a phone that gets it forgets its pairing.
        return error_response("Počítač teď nemůže ověřit váš telefon. Na počítači opravte pracovní prostor.",
                              503);
    }
    request.body_reader->trust();
    for (const Route& route : routes())
        if (route.method == request.method && route.path == path) return run(route, request);
    return error_response("Nenalezeno.");
}

net::ServerResponse Router::pair(const net::ServerRequest& request) {
    // Rejects web pages. Any one in a browser on this computer could guess codes until pairing is blocked.
    if (is_cross_origin(request)) return error_response(not_paired, 403);
    const Json body = read_body(request.body_reader->read_all(max_body_bytes, body_timeout));
    try {
        // The code works only once, but the response with the token may get lost and the phone may ask again.
        return json_response(
            pairing_responses_.run_once(std::string{base::text(body, "request")}, [&]() -> Json {
                const auto db = computer_.profile.workspace.lock();
                return {{"token", pairing_.pair(*db, body, request.peer)}};
            }));
    } catch (const Failure& failure) {
        return error_response(failure.what(), 403);
    }
}

bool Router::is_paired(const net::ServerRequest& request) {
    const auto db = computer_.profile.workspace.lock();
    const auto device = find_device(*db, request.header("Authorization"));
    if (device) touch_device_last_seen(*db, *device);
    return device.has_value();
}

net::ServerResponse Router::run(const Route& route, const net::ServerRequest& incoming) {
    Request request{.incoming = incoming, .body = nullptr};
    if (const auto* raw_handler = std::get_if<2>(&route.handler)) return (*raw_handler)(computer_, request);
    const auto body = incoming.body_reader->read_all(max_body_bytes, body_timeout);
    if (!body) return error_response("Požadavek je příliš velký.", 413);
    request.body = read_body(body);
    const auto work = [&] {
        if (const auto* with_computer = std::get_if<1>(&route.handler))
            return (*with_computer)(computer_, request);
        const auto db = computer_.profile.workspace.lock();
        return std::get<0>(route.handler)(*db, request);
    };
    if (route.method == "GET") return json_response(work());
    const Json value = responses_.run_once(request.id(), work);
    // Makes the window refresh.
    computer_.profile.events("quarn:task-progress", {{"status", "phone-updated"}});
    return json_response(value);
}

std::string Request::parameter(std::string_view name) const {
    return base::valid_utf8(incoming.parameter(name).value_or(""));
}

std::string Request::id() const {
    return std::string{base::text(body, "request")};
}

std::string Request::record_id() const {
    const std::string request_id = id();
    return programs::is_uuid(request_id) ? request_id : "";
}

net::ServerResponse json_response(std::string text) {
    net::ServerResponse answer = net::make_response("application/json", std::move(text));
    answer.headers.emplace_back("Cache-Control", "no-store");
    return answer;
}

net::ServerResponse json_response(const Json& value, int status) {
    net::ServerResponse answer = json_response(base::serialize_json(value));
    answer.status = status;
    return answer;
}

net::ServerResponse error_response(std::string_view message, int status) {
    return json_response(Json{{"error", message}}, status);
}

}  // namespace phone

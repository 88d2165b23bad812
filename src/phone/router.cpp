#include "phone/router.h"

#include "archives/archives.h"
#include "base/text.h"
#include "phone/addresses.h"
#include "phone/devices.h"
#include "programs/temporary.h"

namespace phone {

namespace {

constexpr std::size_t longest_body = 64 * 1024;
constexpr std::chrono::seconds time_for_body{30};
constexpr std::size_t worth_packing = 1400;  // bytes; less fits into one packet uncompressed

constexpr std::string_view only_encrypted =
    "Phone access now runs only through Tavrel's encrypted connection. On the computer open Settings › Phone "
    "and scan the new QR code. / Telefon se teď připojuje jen přes šifrované spojení Tavrel. Na počítači "
    "otevřete Nastavení › Telefon a naskenujte nový QR kód.";

constexpr std::string_view not_paired = "Telefon není spárovaný nebo byl zablokován.";

std::string_view path_of(const net::Incoming& request) {
    const std::string_view target = request.target;
    return target.substr(0, target.find('?'));
}

bool is_foreign(const net::Incoming& request) {
    const std::string_view origin = request.header("Origin");
    const std::size_t host = origin.find("://");
    return !origin.empty() &&
           (host == std::string_view::npos ||
            base::ascii_lower(origin.substr(host + 3)) != base::ascii_lower(request.header("Host")));
}

Json read_body(const std::optional<std::string>& body) {
    return body ? base::read_json(*body).value_or(nullptr) : nullptr;
}

bool is_text(std::string_view type) {
    return type.starts_with("text/") || type.starts_with("application/json") || type.starts_with("image/svg");
}

// Compresses long texts, because the phone may have a slow connection.
void pack(net::Answer& answer, const net::Incoming& request) {
    if (answer.body.size() < worth_packing || !is_text(net::header(answer.headers, "Content-Type")) ||
        request.header("Accept-Encoding").find("gzip") == std::string_view::npos)
        return;
    answer.body = archives::module().pack_gzip(answer.body);
    answer.headers.emplace_back("Content-Encoding", "gzip");
}

}  // namespace

net::Answer Router::answer(const net::Incoming& request) {
    net::Answer answer;
    try {
        answer = find_answer(request);
    } catch (const std::exception& failure) {
        answer = decline(failure.what());
    }
    pack(answer, request);
    answer.headers.emplace_back("X-Content-Type-Options", "nosniff");
    answer.headers.emplace_back("Referrer-Policy", "no-referrer");
    if (net::header(answer.headers, "Content-Type").starts_with("text/html"))
        answer.headers.emplace_back("Content-Security-Policy", pages_.policy());
    return answer;
}

net::Answer Router::find_answer(const net::Incoming& request) {
    const std::string_view path = path_of(request);
    const bool is_get = request.method == "GET";
    if (!may_call(request.peer)) {
        if (is_get && !request.target.starts_with("/api")) return Pages::wrong_way();
        return decline(only_encrypted, 403);
    }
    if (request.method == "POST" && path == "/api/pair") return pair(request);
    if (is_get) {
        if (auto file = pages_.find(path)) return std::move(*file);
    }
    try {
        if (!is_paired(request)) return decline(not_paired, 401);
    } catch (const Failure&) {
        // The list of phones can't be read. No 401: a phone that gets it forgets its pairing.
        return decline("Počítač teď nemůže ověřit váš telefon. Na počítači opravte pracovní prostor.", 503);
    }
    request.rest->trust();
    for (const Route& route : routes())
        if (route.method == request.method && route.path == path) return run(route, request);
    return decline("Nenalezeno.");
}

net::Answer Router::pair(const net::Incoming& request) {
    // Rejects web pages. Any one in a browser on this computer could guess codes until pairing is blocked.
    if (is_foreign(request)) return decline(not_paired, 403);
    const Json body = read_body(request.rest->read_all(longest_body, time_for_body));
    try {
        // The code works only once, but the response with the token may get lost and the phone may ask again.
        return json(came_in_.once(std::string{base::text(body, "request")}, [&]() -> Json {
            const auto db = computer_.profile.workspace.lock();
            return {{"token", pairing_.pair(*db, body, request.peer)}};
        }));
    } catch (const Failure& failure) {
        return decline(failure.what(), 403);
    }
}

bool Router::is_paired(const net::Incoming& request) {
    const auto db = computer_.profile.workspace.lock();
    const auto device = find_device(*db, request.header("Authorization"));
    if (device) touch_device_last_seen(*db, *device);
    return device.has_value();
}

net::Answer Router::run(const Route& route, const net::Incoming& incoming) {
    Request request{.incoming = incoming, .body = nullptr};
    if (const auto* own = std::get_if<2>(&route.run)) return (*own)(computer_, request);
    const auto body = incoming.rest->read_all(longest_body, time_for_body);
    if (!body) return decline("Požadavek je příliš velký.", 413);
    request.body = read_body(body);
    const auto work = [&] {
        if (const auto* with_computer = std::get_if<1>(&route.run))
            return (*with_computer)(computer_, request);
        const auto db = computer_.profile.workspace.lock();
        return std::get<0>(route.run)(*db, request);
    };
    if (route.method == "GET") return json(work());
    const Json value = answered_.once(request.name(), work);
    // Makes the window refresh.
    computer_.profile.events("quarn:task-progress", {{"status", "phone-updated"}});
    return json(value);
}

std::string Request::parameter(std::string_view name) const {
    return base::valid_utf8(incoming.parameter(name).value_or(""));
}

std::string Request::name() const {
    return std::string{base::text(body, "request")};
}

std::string Request::new_id() const {
    const std::string own = name();
    return programs::is_uuid(own) ? own : "";
}

net::Answer json(std::string text) {
    net::Answer answer = net::answer("application/json", std::move(text));
    answer.headers.emplace_back("Cache-Control", "no-store");
    return answer;
}

net::Answer json(const Json& value, int status) {
    net::Answer answer = json(base::write_json(value));
    answer.status = status;
    return answer;
}

net::Answer decline(std::string_view sentence, int status) {
    return json(Json{{"error", sentence}}, status);
}

}  // namespace phone

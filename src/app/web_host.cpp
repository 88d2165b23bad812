#include "app/web_host.h"

#include <fmt/core.h>
#include <future>

#include "app/access.h"
#include "app/assets/assets.h"
#include "app/page_files.h"
#include "base/ids.h"
#include "base/text.h"

namespace app {

namespace {

constexpr std::string_view development_server = "http://127.0.0.1:1420";
constexpr std::size_t max_call_bytes = 128 << 20;
constexpr std::string_view page_files_path = "/bridge/shown/";  // followed by the file's path

net::ServerResponse forbidden() {
    return net::make_response("text/plain", "Not allowed", 403);
}

}  // namespace

void EventStreams::emit(std::string_view event, const Json& payload) {
    const std::string data = base::serialize_json({{"event", event}, {"payload", payload}});
    const std::lock_guard lock{mutex_};
    for (Listener& listener : listeners_) {
        listener.events.push_back(data);
        listener.arrived.notify_all();
    }
}

void EventStreams::serve(net::Stream& stream, const std::stop_token& stop) {
    std::unique_lock lock{mutex_};
    const auto listener = listeners_.emplace(listeners_.end());
    std::string_view keep_alive = ": listening\n\n";
    for (bool connected = true; connected && !stop.stop_requested();) {
        const std::deque<std::string> events = std::exchange(listener->events, {});
        lock.unlock();
        if (events.empty()) connected = stream.write(keep_alive);
        for (const std::string& event : events)
            connected = connected && stream.event(event);
        lock.lock();
        // A comment line now and then shows whether the browser is still connected.
        keep_alive = ": still here\n\n";
        listener->arrived.wait_for(lock, stop, std::chrono::seconds{15},
                                   [&] { return !listener->events.empty(); });
    }
    listeners_.erase(listener);
}

WebHost::WebHost(Bridge& bridge, EventStreams& streams, platform::Desktop& desktop, int port)
    : bridge_(bridge),
      events_(streams),
      desktop_(desktop),
      cookie_("tavrel=" + base::hex(base::random_bytes(32))),
      token_(base::hex(base::random_bytes(32))),
      server_(
          {{"POST", "/bridge/call", [this](const auto& request) { return call(request); }, max_call_bytes},
           {"GET", "/bridge/events", [this](const auto& request) { return events(request); }},
           {"GET", "/*", [this](const auto& request) { return page(request); }}},
          {.port = port}),
      url_(fmt::format("http://127.0.0.1:{}/?token={}", server_.port(), token_)) {}

// Whether the request comes from the app's own page. Other websites must not reach the bridge through the
// user's browser, even if their domain resolves to this address.
bool WebHost::is_from_own_page(const net::ServerRequest& request) const {
    const std::string_view host = request.header("Host");
    const std::string_view origin = request.header("Origin");
    if (host != fmt::format("127.0.0.1:{}", server_.port()) &&
        host != fmt::format("localhost:{}", server_.port())) {
        return false;
    }
    return origin.empty() || origin == fmt::format("http://{}", host) || origin == development_server;
}

bool WebHost::is_authenticated(const net::ServerRequest& request) const {
    if (!is_from_own_page(request)) return false;
    for (const std::string_view cookie : base::split(request.header("Cookie"), ';')) {
        if (base::trim(cookie) == cookie_) return true;
    }
    return false;
}

net::ServerResponse WebHost::redeem_token(const net::ServerRequest& request) {
    {
        const std::lock_guard lock{mutex_};
        if (token_.empty() || request.parameter("token") != token_) return forbidden();
        token_.clear();
    }
    net::ServerResponse answer = net::make_response("text/plain", "", 303);
    answer.headers.emplace_back("Set-Cookie", cookie_ + "; Path=/; HttpOnly; SameSite=Strict");
    answer.headers.emplace_back("Location", "/");
    return answer;
}

net::ServerResponse WebHost::page(const net::ServerRequest& request) {
    if (!is_from_own_page(request)) return forbidden();
    if (!is_authenticated(request)) return redeem_token(request);
    if (request.path.starts_with(page_files_path))
        return serve_page_file(desktop_, request, request.path.substr(page_files_path.size()));
    std::optional<assets::Response> file = bridge_.file(request.path);
    assets::Response found = file ? std::move(*file) : assets::serve(request.path);
    net::ServerResponse answer = net::make_response(found.type, std::move(found.body), found.status);
    if (file && answer.status == 200) {
        answer.headers.emplace_back("Cache-Control",
                                    found.may_change ? "no-store" : "private, max-age=31536000, immutable");
    }
    if (!found.policy.empty()) {
        answer.headers.emplace_back("Content-Security-Policy",
                                    base::replace_all(found.policy, "connect-src ", "connect-src 'self' "));
    }
    return answer;
}

net::ServerResponse WebHost::call(const net::ServerRequest& request) {
    if (!is_authenticated(request)) return forbidden();
    const std::optional<Json> message = base::parse_json(request.body);
    if (!message) return net::make_response("text/plain", "Not a call", 400);
    std::promise<CallResult> promise;
    const Json& arguments = base::member(*message, "args");
    bridge_.call(assets::origin, main_window, base::text(*message, "command"),
                 arguments.is_null() ? "{}" : base::serialize_json(arguments),
                 [&](CallResult answer) { promise.set_value(std::move(answer)); });
    const CallResult answer = promise.get_future().get();
    return net::make_response("application/json", answer.failed
                                                      ? base::serialize_json({{"error", answer.text}})
                                                      : fmt::format(R"({{"result":{}}})", answer.text));
}

net::ServerResponse WebHost::events(const net::ServerRequest& request) {
    if (!is_authenticated(request)) return forbidden();
    net::ServerResponse answer;
    answer.headers.emplace_back("Content-Type", "text/event-stream");
    answer.headers.emplace_back("Cache-Control", "no-store");
    answer.stream = [this, stop = request.stop](net::Stream& stream) { events_.serve(stream, stop); };
    return answer;
}

}  // namespace app

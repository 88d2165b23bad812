#include "app/web_host.h"

#include <fmt/core.h>
#include <future>

#include "app/access.h"
#include "app/assets/assets.h"
#include "app/shown_files.h"
#include "base/ids.h"
#include "base/text.h"

namespace app {

namespace {

constexpr std::string_view development_server = "http://127.0.0.1:1420";
constexpr std::size_t longest_call = 128 << 20;
constexpr std::string_view shown_files = "/bridge/shown/";  // the path follows

net::Answer refusal() {
    return net::answer("text/plain", "Not allowed", 403);
}

}  // namespace

void EventStreams::emit(std::string_view event, const Json& payload) {
    const std::string data = base::write_json({{"event", event}, {"payload", payload}});
    const std::lock_guard held{mutex_};
    for (Listener& listener : listeners_) {
        listener.events.push_back(data);
        listener.arrived.notify_all();
    }
}

void EventStreams::follow(net::Stream& stream, const std::stop_token& stop) {
    std::unique_lock held{mutex_};
    const auto listener = listeners_.emplace(listeners_.end());
    std::string_view sign = ": listening\n\n";
    for (bool connected = true; connected && !stop.stop_requested();) {
        const std::deque<std::string> events = std::exchange(listener->events, {});
        held.unlock();
        if (events.empty()) connected = stream.write(sign);
        for (const std::string& event : events)
            connected = connected && stream.event(event);
        held.lock();
        // A comment line now and then shows whether the browser is still connected.
        sign = ": still here\n\n";
        listener->arrived.wait_for(held, stop, std::chrono::seconds{15},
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
      server_({{"POST", "/bridge/call", [this](const auto& request) { return call(request); }, longest_call},
               {"GET", "/bridge/events", [this](const auto& request) { return events(request); }},
               {"GET", "/*", [this](const auto& request) { return page(request); }}},
              {.port = port}),
      address_(fmt::format("http://127.0.0.1:{}/?token={}", server_.port(), token_)) {}

// Whether the request comes from the app's own page. Other websites must not reach the bridge through the
// user's browser, even if their domain resolves to this address.
bool WebHost::is_own_page(const net::Incoming& request) const {
    const std::string_view host = request.header("Host");
    const std::string_view origin = request.header("Origin");
    if (host != fmt::format("127.0.0.1:{}", server_.port()) &&
        host != fmt::format("localhost:{}", server_.port())) {
        return false;
    }
    return origin.empty() || origin == fmt::format("http://{}", host) || origin == development_server;
}

bool WebHost::is_known(const net::Incoming& request) const {
    if (!is_own_page(request)) return false;
    for (const std::string_view cookie : base::split(request.header("Cookie"), ';')) {
        if (base::trim(cookie) == cookie_) return true;
    }
    return false;
}

net::Answer WebHost::enter(const net::Incoming& request) {
    {
        const std::lock_guard held{mutex_};
        if (token_.empty() || request.parameter("token") != token_) return refusal();
        token_.clear();
    }
    net::Answer answer = net::answer("text/plain", "", 303);
    answer.headers.emplace_back("Set-Cookie", cookie_ + "; Path=/; HttpOnly; SameSite=Strict");
    answer.headers.emplace_back("Location", "/");
    return answer;
}

net::Answer WebHost::page(const net::Incoming& request) {
    if (!is_own_page(request)) return refusal();
    if (!is_known(request)) return enter(request);
    if (request.path.starts_with(shown_files))
        return serve_shown_file(desktop_, request, request.path.substr(shown_files.size()));
    std::optional<assets::Response> file = bridge_.file(request.path);
    assets::Response found = file ? std::move(*file) : assets::serve(request.path);
    net::Answer answer = net::answer(found.type, std::move(found.body), found.status);
    if (file && answer.status == 200) {
        answer.headers.emplace_back("Cache-Control",
                                    found.changes ? "no-store" : "private, max-age=31536000, immutable");
    }
    if (!found.policy.empty()) {
        answer.headers.emplace_back("Content-Security-Policy",
                                    base::replace_all(found.policy, "connect-src ", "connect-src 'self' "));
    }
    return answer;
}

net::Answer WebHost::call(const net::Incoming& request) {
    if (!is_known(request)) return refusal();
    const std::optional<Json> message = base::read_json(request.body);
    if (!message) return net::answer("text/plain", "Not a call", 400);
    std::promise<Answer> promise;
    const Json& arguments = base::member(*message, "args");
    bridge_.call(assets::origin, main_window, base::text(*message, "command"),
                 arguments.is_null() ? "{}" : base::write_json(arguments),
                 [&](Answer answer) { promise.set_value(std::move(answer)); });
    const Answer answer = promise.get_future().get();
    return net::answer("application/json", answer.failed ? base::write_json({{"error", answer.text}})
                                                         : fmt::format(R"({{"result":{}}})", answer.text));
}

net::Answer WebHost::events(const net::Incoming& request) {
    if (!is_known(request)) return refusal();
    net::Answer answer;
    answer.headers.emplace_back("Content-Type", "text/event-stream");
    answer.headers.emplace_back("Cache-Control", "no-store");
    answer.stream = [this, stop = request.stop](net::Stream& stream) { events_.follow(stream, stop); };
    return answer;
}

}  // namespace app

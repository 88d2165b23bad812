#include "browser/gate.h"

#include <algorithm>
#include <fmt/format.h>

#include "base/ids.h"
#include "base/text.h"

namespace browser {

namespace {

constexpr std::size_t longest_message = 64 << 20;
constexpr const char* no_script = "Scripts run with evaluate_script only";
constexpr std::string_view leaving[] = {"Page.navigate", "Page.navigateToHistoryEntry", "Page.reload"};

// Whether the message would run a script in a page. The user is asked before an agent runs a script on a page
// where they are signed in, but not before it opens an address, so the address must not contain one. The
// tool's own scripts run in an isolated world and are allowed.
bool brings_a_script(const Json& message) {
    const std::string_view method = base::text(message, "method");
    const Json& params = base::member(message, "params");
    if (method == "Page.addScriptToEvaluateOnNewDocument") return base::text(params, "worldName").empty();
    if (method != "Page.navigate") return false;
    std::string address{base::text(params, "url")};
    std::erase_if(address, [](char c) { return static_cast<unsigned char>(c) <= ' '; });
    return base::ascii_lower(address).starts_with("javascript:");
}

// A program's connection to the browser. The program can assume that it is the only client.
class Guest : public std::enable_shared_from_this<Guest> {
  public:
    Guest(std::shared_ptr<DevTools> devtools, net::WebSocket& socket)
        : devtools_(std::move(devtools)),
          socket_(&socket),
          own_(base::text(devtools_->ask("Target.attachToBrowserTarget"), "sessionId")) {}

    void talk() {
        devtools_->take_over(own_, [self = shared_from_this()](const Json& message) { self->hear(message); });
        while (const auto text = socket_->receive())
            if (auto message = base::read_json(*text, of_browser)) say(std::move(*message));
        devtools_->leave(own_);
        const std::lock_guard held{mutex_};
        socket_ = nullptr;  // answers may still arrive
    }

  private:
    void say(Json message) {
        if (!message.is_object()) return;
        const Json id = base::member(message, "id"), session = base::member(message, "sessionId");
        if (brings_a_script(message))
            return answer({{"error", {{"code", -32000}, {"message", no_script}}}}, id, session);
        if (session.is_null()) message["sessionId"] = own_;
        if (std::ranges::count(leaving, base::text(message, "method")) > 0)
            devtools_->free_page(std::string{base::text(message, "sessionId")});
        devtools_->pass(std::move(message), [self = shared_from_this(), id, session](Json answer) {
            answer.is_null() ? self->send(nullptr) : self->answer(std::move(answer), id, session);
        });
    }

    void answer(Json answer, const Json& id, const Json& session) {
        answer["id"] = id;
        answer.erase("sessionId");
        if (!session.is_null()) answer["sessionId"] = session;
        send(answer);
    }

    void hear(Json message) {
        if (base::is_text(message, "sessionId", own_)) message.erase("sessionId");
        send(message);
    }

    void send(const Json& message) {
        const std::lock_guard held{mutex_};
        if (!socket_) return;
        message.is_null() ? socket_->close() : socket_->send(base::write_json(message));
    }

    const std::shared_ptr<DevTools> devtools_;
    std::mutex mutex_;
    net::WebSocket* socket_;
    const std::string own_;
};

}  // namespace

Gate::Gate(Open open)
    : open_(std::move(open)),
      path_("/devtools/browser/" + base::new_uuid()),
      server_({{"GET", "/json/version", [this](const auto& request) { return tell_address(request); }},
               {"GET", path_, [this](const auto& request) { return let_in(request); }, longest_message}},
              {.this_user_only = true}) {}

// Whether a program has sent the request. Pages in the browser can reach this port, too, but send an Origin
// header.
bool Gate::is_a_program(const net::Incoming& request) const {
    const std::string_view host = request.header("Host");
    return request.header("Origin").empty() &&
           (host == fmt::format("127.0.0.1:{}", port()) || host == fmt::format("localhost:{}", port()));
}

net::Answer Gate::tell_address(const net::Incoming& request) const {
    if (!is_a_program(request)) return net::answer("text/plain", "Not allowed", 403);
    const Json version = open_()->ask("Browser.getVersion");
    return net::answer(
        "application/json",
        base::write_json({{"Browser", version["product"]},
                          {"Protocol-Version", version["protocolVersion"]},
                          {"User-Agent", version["userAgent"]},
                          {"webSocketDebuggerUrl", fmt::format("ws://127.0.0.1:{}{}", port(), path_)}}));
}

net::Answer Gate::let_in(const net::Incoming& request) const {
    if (!is_a_program(request)) return net::answer("text/plain", "Not allowed", 403);
    return {.talk = [this](net::WebSocket& socket) { std::make_shared<Guest>(open_(), socket)->talk(); }};
}

}  // namespace browser

#include "browser/devtools_server.h"

#include <algorithm>
#include <fmt/format.h>

#include "base/ids.h"
#include "base/text.h"

namespace browser {

namespace {

constexpr std::size_t max_message = 64 << 20;
constexpr const char* no_script = "Scripts run with evaluate_script only";
constexpr std::string_view navigation_methods[] = {"Page.navigate", "Page.navigateToHistoryEntry",
                                                   "Page.reload"};

// Whether the message would run a script in a page. The user is asked before an agent runs a script on a page
// where they are signed in, but not before it opens an address, so the address must not contain one. The
// tool's own scripts run in an isolated world and are allowed.
bool contains_script(const Json& message) {
    const std::string_view method = base::text(message, "method");
    const Json& params = base::member(message, "params");
    if (method == "Page.addScriptToEvaluateOnNewDocument") return base::text(params, "worldName").empty();
    if (method != "Page.navigate") return false;
    std::string url{base::text(params, "url")};
    std::erase_if(url, [](char c) { return static_cast<unsigned char>(c) <= ' '; });
    return base::ascii_lower(url).starts_with("javascript:");
}

// A program's connection to the browser. The program can assume that it is the only client.
class ClientConnection : public std::enable_shared_from_this<ClientConnection> {
  public:
    ClientConnection(std::shared_ptr<DevTools> devtools, net::WebSocket& socket)
        : devtools_(std::move(devtools)),
          socket_(&socket),
          browser_session_(base::text(devtools_->call("Target.attachToBrowserTarget"), "sessionId")) {}

    void run() {
        devtools_->set_session_handler(browser_session_, [self = shared_from_this()](const Json& message) {
            self->forward_to_client(message);
        });
        while (const auto text = socket_->receive())
            if (auto message = base::parse_json(*text, message_json_options))
                forward_to_browser(std::move(*message));
        devtools_->detach_session(browser_session_);
        const std::lock_guard lock{mutex_};
        socket_ = nullptr;  // answers may still arrive
    }

  private:
    void forward_to_browser(Json message) {
        if (!message.is_object()) return;
        const Json id = base::member(message, "id"), session = base::member(message, "sessionId");
        if (contains_script(message))
            return answer({{"error", {{"code", -32000}, {"message", no_script}}}}, id, session);
        if (session.is_null()) message["sessionId"] = browser_session_;
        if (std::ranges::count(navigation_methods, base::text(message, "method")) > 0)
            devtools_->terminate_hanging_script(std::string{base::text(message, "sessionId")});
        devtools_->forward(std::move(message), [self = shared_from_this(), id, session](Json answer) {
            answer.is_null() ? self->send(nullptr) : self->answer(std::move(answer), id, session);
        });
    }

    void answer(Json answer, const Json& id, const Json& session) {
        answer["id"] = id;
        answer.erase("sessionId");
        if (!session.is_null()) answer["sessionId"] = session;
        send(answer);
    }

    void forward_to_client(Json message) {
        if (base::text_equals(message, "sessionId", browser_session_)) message.erase("sessionId");
        send(message);
    }

    void send(const Json& message) {
        const std::lock_guard lock{mutex_};
        if (!socket_) return;
        message.is_null() ? socket_->close() : socket_->send(base::serialize_json(message));
    }

    const std::shared_ptr<DevTools> devtools_;
    std::mutex mutex_;
    net::WebSocket* socket_;
    const std::string browser_session_;
};

}  // namespace

DevToolsServer::DevToolsServer(OpenBrowser open)
    : open_(std::move(open)),
      path_("/devtools/browser/" + base::new_uuid()),
      server_({{"GET", "/json/version", [this](const auto& request) { return serve_version(request); }},
               {"GET", path_, [this](const auto& request) { return serve_client(request); }, max_message}},
              {.this_user_only = true}) {}

// Whether a program has sent the request. Pages in the browser can reach this port, too, but send an Origin
// header.
bool DevToolsServer::is_from_program(const net::ServerRequest& request) const {
    const std::string_view host = request.header("Host");
    return request.header("Origin").empty() &&
           (host == fmt::format("127.0.0.1:{}", port()) || host == fmt::format("localhost:{}", port()));
}

net::ServerResponse DevToolsServer::serve_version(const net::ServerRequest& request) const {
    if (!is_from_program(request)) return net::make_response("text/plain", "Not allowed", 403);
    const Json version = open_()->call("Browser.getVersion");
    return net::make_response(
        "application/json",
        base::serialize_json({{"Browser", version["product"]},
                              {"Protocol-Version", version["protocolVersion"]},
                              {"User-Agent", version["userAgent"]},
                              {"webSocketDebuggerUrl", fmt::format("ws://127.0.0.1:{}{}", port(), path_)}}));
}

net::ServerResponse DevToolsServer::serve_client(const net::ServerRequest& request) const {
    if (!is_from_program(request)) return net::make_response("text/plain", "Not allowed", 403);
    return {.on_web_socket = [this](net::WebSocket& socket) {
        std::make_shared<ClientConnection>(open_(), socket)->run();
    }};
}

}  // namespace browser

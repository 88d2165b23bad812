#include "net/url.h"
#include "net/web_socket.h"
#include "platform/module.h"

namespace net {

std::shared_ptr<WebSocket> open_web_socket(const WebSocketRequest& request) {
    static const auto open = *static_cast<const ConnectWebSocket*>(
        platform::load_module("tavrel-web-socket.so", web_socket_symbol));
    const auto url = parse_url(request.url);
    if (!url) throw HttpFailure{HttpFailure::invalid_url};
    const std::string port = std::to_string(url->port);
    return open(request, {.is_secure = url->scheme == "wss",
                          .host = url->bare_host(),
                          .port = port,
                          .name = url->has_port ? url->host + ":" + port : url->host,
                          .target = url->target()});
}

}  // namespace net

#pragma once

#include <memory>

#include "net/server.h"

namespace net {

struct WebSocketRequest {
    std::string url;  // "wss://…" or "ws://…"
    Headers headers;
    std::size_t max_message = 1 << 20;
    std::chrono::milliseconds connect_timeout{30'000};
    std::stop_token stop;  // ends the attempt; close() ends an open connection
};

// Connects to a WebSocket server. With TLS, its certificate must be valid for the host. The connection ends
// if the server is silent for a minute. Fails with the reason, in English.
std::shared_ptr<WebSocket> open_web_socket(const WebSocketRequest& request);

// Server address for the module with the TLS library, which is loaded at the first use because it would slow
// down every start.
struct WebSocketEndpoint {
    bool is_secure = false;
    std::string host;
    std::string port;
    std::string name;  // for the Host header
    std::string target;
};
using ConnectWebSocket = std::shared_ptr<WebSocket> (*)(const WebSocketRequest& request,
                                                        const WebSocketEndpoint& endpoint);
inline constexpr const char* web_socket_symbol = "tavrel_connect_web_socket";

}  // namespace net

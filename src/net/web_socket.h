#pragma once

#include <memory>

#include "net/server.h"

namespace net {

struct WebSocketRequest {
    std::string url;  // "wss://…" or "ws://…"
    Headers headers;
    std::size_t most_message = 1 << 20;
    std::chrono::milliseconds connect_time{30'000};
    std::stop_token stop;  // ends the attempt; close() what came of it
};

// The other end of a server's WebSocket. Over TLS the server has to prove that it is the named host. It ends
// when nothing was heard of the server for a minute. Fails with the reason, in English.
std::shared_ptr<WebSocket> connect(const WebSocketRequest& request);

// TLS would slow down every start, so it lies in a module that is opened at its first use.
struct WebSocketPlace {
    bool is_secure = false;
    std::string host;
    std::string port;
    std::string name;  // as the server is told it
    std::string target;
};
using ConnectWebSocket = std::shared_ptr<WebSocket> (*)(const WebSocketRequest& request,
                                                        const WebSocketPlace& place);
inline constexpr const char* web_socket_symbol = "tavrel_connect_web_socket";

}  // namespace net

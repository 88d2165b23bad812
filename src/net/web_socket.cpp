#include <boost/asio/ip/tcp.hpp>
#include <unistd.h>

#include "net/async_web_socket.h"
#include "net/server_socket.h"

namespace net {

namespace {

using asio::ip::tcp;

class ServerWebSocket final : public AsyncWebSocket<tcp::socket> {
  public:
    ServerWebSocket(Socket& socket, std::size_t max_message) {
        sockaddr_storage own{};
        socklen_t size = sizeof own;
        ::getsockname(socket.descriptor(), reinterpret_cast<sockaddr*>(&own), &size);
        stream_.next_layer().assign(own.ss_family == AF_INET ? tcp::v4() : tcp::v6(),
                                    ::dup(socket.descriptor()));
        stream_.read_message_max(max_message);
        auto limits = websocket::stream_base::timeout::suggested(boost::beast::role_type::server);
        limits.keep_alive_pings = true;
        stream_.set_option(limits);
    }

    bool accept(const boost::beast::http::request<boost::beast::http::string_body>& request) {
        boost::system::error_code error;
        stream_.accept(request, error);
        if (!error) begin();
        return !error;
    }
};

}  // namespace

void run_web_socket(Socket& socket,
                    const boost::beast::http::request<boost::beast::http::string_body>& request,
                    std::size_t max_message, const std::function<void(WebSocket&)>& handler) {
    ServerWebSocket connection{socket, max_message};
    if (!connection.accept(request)) return;
    try {
        handler(connection);
    } catch (const std::exception&) {
        return;  // closes the connection, which tells the client
    }
}

}  // namespace net

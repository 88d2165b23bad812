#include <boost/asio/co_spawn.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/ssl.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/beast/core/tcp_stream.hpp>
#include <boost/beast/ssl.hpp>
#include <boost/beast/websocket/ssl.hpp>

#include "net/async_web_socket.h"
#include "net/web_socket.h"

namespace net {

namespace {

namespace beast = boost::beast;
namespace ssl = asio::ssl;
using Secure = beast::ssl_stream<beast::tcp_stream>;

ssl::context create_tls_context() {
    ssl::context context{ssl::context::tls_client};
    context.set_default_verify_paths();
    context.set_verify_mode(ssl::verify_peer);
    return context;
}

template <class Transport>
class ClientWebSocket final : public AsyncWebSocket<Transport> {
  public:
    template <class... Arguments>
    explicit ClientWebSocket(Arguments&&... arguments)
        : AsyncWebSocket<Transport>(std::forward<Arguments>(arguments)...) {}

    ~ClientWebSocket() { close(); }

    void connect(const WebSocketRequest& request, const WebSocketEndpoint& endpoint) {
        std::exception_ptr failure;
        bool has_ended = false;
        asio::co_spawn(this->context_, handshake(request, endpoint), [&](std::exception_ptr thrown) {
            failure = std::move(thrown);
            has_ended = true;
            this->context_.stop();  // after a refusal, run() would wait for the handshake timeout
        });
        const std::stop_callback stopping{request.stop, [this] { this->context_.stop(); }};
        this->context_.run();
        if (failure) std::rethrow_exception(failure);
        if (!has_ended) throw Failure{"Stopped"};
        this->context_.restart();
        this->begin();
    }

    // Closes without a handshake, because the server may no longer respond.
    void close() override {
        asio::post(this->context_, [this] { this->drop_connection(); });
    }

  private:
    asio::awaitable<void> handshake(const WebSocketRequest& request, const WebSocketEndpoint& endpoint) {
        auto& stream = this->stream_;
        auto& connection = beast::get_lowest_layer(stream);
        asio::ip::tcp::resolver resolver{this->context_};
        const auto endpoints =
            co_await resolver.async_resolve(endpoint.host, endpoint.port, asio::use_awaitable);
        connection.expires_after(request.connect_timeout);
        co_await connection.async_connect(endpoints, asio::use_awaitable);
        connection.socket().set_option(asio::ip::tcp::no_delay{true});
        if constexpr (std::is_same_v<Transport, Secure>) {
            auto& secure = stream.next_layer();
            ::SSL_set_tlsext_host_name(secure.native_handle(), endpoint.host.c_str());
            secure.set_verify_callback(ssl::host_name_verification{endpoint.host});
            co_await secure.async_handshake(ssl::stream_base::client, asio::use_awaitable);
        }
        connection.expires_never();
        set_limits(request);
        co_await stream.async_handshake(endpoint.name, endpoint.target, asio::use_awaitable);
    }

    void set_limits(const WebSocketRequest& request) {
        this->stream_.read_message_max(request.max_message);
        this->stream_.set_option(
            websocket::stream_base::timeout{.handshake_timeout = std::chrono::seconds{10},
                                            .idle_timeout = std::chrono::seconds{60},
                                            .keep_alive_pings = true});
        this->stream_.set_option(
            websocket::stream_base::decorator([headers = request.headers](websocket::request_type& head) {
                for (const auto& [name, value] : headers)
                    head.set(name, value);
            }));
    }
};

std::shared_ptr<WebSocket> connect_web_socket(const WebSocketRequest& request,
                                              const WebSocketEndpoint& endpoint) {
    const auto connected = [&](auto socket) -> std::shared_ptr<WebSocket> {
        socket->connect(request, endpoint);
        return socket;
    };
    if (!endpoint.is_secure) return connected(std::make_shared<ClientWebSocket<beast::tcp_stream>>());
    static ssl::context tls_context = create_tls_context();
    return connected(std::make_shared<ClientWebSocket<Secure>>(tls_context));
}

}  // namespace

}  // namespace net

extern "C" const net::ConnectWebSocket tavrel_connect_web_socket = net::connect_web_socket;

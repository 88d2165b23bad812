#include <boost/asio/co_spawn.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/ssl.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/beast/core/tcp_stream.hpp>
#include <boost/beast/ssl.hpp>
#include <boost/beast/websocket/ssl.hpp>

#include "net/talk.h"
#include "net/web_socket.h"

namespace net {

namespace {

namespace beast = boost::beast;
namespace ssl = asio::ssl;
using Secure = beast::ssl_stream<beast::tcp_stream>;

ssl::context trust_of_this_computer() {
    ssl::context context{ssl::context::tls_client};
    context.set_default_verify_paths();
    context.set_verify_mode(ssl::verify_peer);
    return context;
}

template <class Below>
class Outgoing final : public Talk<Below> {
  public:
    template <class... Arguments>
    explicit Outgoing(Arguments&&... arguments) : Talk<Below>(std::forward<Arguments>(arguments)...) {}

    ~Outgoing() { close(); }

    void connect(const WebSocketRequest& request, const WebSocketPlace& place) {
        std::exception_ptr failure;
        bool has_ended = false;
        asio::co_spawn(this->context_, agree(request, place), [&](std::exception_ptr thrown) {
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
        asio::post(this->context_, [this] { this->give_up(); });
    }

  private:
    asio::awaitable<void> agree(const WebSocketRequest& request, const WebSocketPlace& place) {
        auto& stream = this->stream_;
        auto& connection = beast::get_lowest_layer(stream);
        asio::ip::tcp::resolver resolver{this->context_};
        const auto places = co_await resolver.async_resolve(place.host, place.port, asio::use_awaitable);
        connection.expires_after(request.connect_time);
        co_await connection.async_connect(places, asio::use_awaitable);
        connection.socket().set_option(asio::ip::tcp::no_delay{true});
        if constexpr (std::is_same_v<Below, Secure>) {
            auto& secure = stream.next_layer();
            ::SSL_set_tlsext_host_name(secure.native_handle(), place.host.c_str());
            secure.set_verify_callback(ssl::host_name_verification{place.host});
            co_await secure.async_handshake(ssl::stream_base::client, asio::use_awaitable);
        }
        connection.expires_never();
        set_limits(request);
        co_await stream.async_handshake(place.name, place.target, asio::use_awaitable);
    }

    void set_limits(const WebSocketRequest& request) {
        this->stream_.read_message_max(request.most_message);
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

std::shared_ptr<WebSocket> connect_web_socket(const WebSocketRequest& request, const WebSocketPlace& place) {
    const auto connected = [&](auto talk) -> std::shared_ptr<WebSocket> {
        talk->connect(request, place);
        return talk;
    };
    if (!place.is_secure) return connected(std::make_shared<Outgoing<beast::tcp_stream>>());
    static ssl::context trust = trust_of_this_computer();
    return connected(std::make_shared<Outgoing<Secure>>(trust));
}

}  // namespace

}  // namespace net

extern "C" const net::ConnectWebSocket tavrel_connect_web_socket = net::connect_web_socket;

#include "net/server.h"

#include <algorithm>
#include <arpa/inet.h>
#include <atomic>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/http.hpp>
#include <boost/beast/websocket/rfc6455.hpp>
#include <condition_variable>
#include <list>
#include <mutex>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <thread>

#include "base/files.h"
#include "base/guarded.h"
#include "base/text.h"
#include "net/form.h"
#include "net/peer_user.h"
#include "net/server_socket.h"
#include "net/url.h"

namespace net {

namespace http = boost::beast::http;
using boost::system::error_code;

namespace {

template <class Body>
void set_head(http::response<Body>& head, const ServerResponse& answer) {
    head.result(static_cast<unsigned>(answer.status));
    for (const auto& [name, value] : answer.headers)
        head.insert(name, value);
}

// A response body that is sent piece by piece. Without a known length, each piece is a chunk, so that the
// client gets it at once.
class Body final : public Stream {
  public:
    Body(Socket& socket, std::optional<std::uint64_t> length) : socket_(socket), remaining_(length) {}

    bool write(std::string_view bytes) override {
        const std::lock_guard lock{mutex_};
        if (bytes.empty() || error_) return !error_;
        if (remaining_) {
            bytes = bytes.substr(0, *remaining_);
            *remaining_ -= bytes.size();
            asio::write(socket_, asio::buffer(bytes), error_);
        } else {
            asio::write(socket_, http::make_chunk(asio::buffer(bytes)), error_);
        }
        return !error_;
    }
    // Ends the body. Returns whether the client got all of it.
    bool finish() {
        const std::lock_guard lock{mutex_};
        if (remaining_) return !error_ && *remaining_ == 0;
        if (!error_) asio::write(socket_, http::make_chunk_last(), error_);
        return !error_;
    }

  private:
    Socket& socket_;
    std::optional<std::uint64_t> remaining_ GUARDED_BY(mutex_);
    std::mutex mutex_;
    error_code error_ GUARDED_BY(mutex_);
};

ServerResponse run_route(const Route& route, const ServerRequest& request) {
    try {
        return route.handler(request);
    } catch (const Failure& failure) {
        return make_response("text/plain; charset=utf-8", failure.what(), 500);
    } catch (const std::exception&) {
        return make_response("text/plain; charset=utf-8", "The request failed", 500);
    }
}

bool matches(const Route& route, std::string_view path) {
    std::string_view pattern = route.path;
    if (!pattern.ends_with('*')) return path == pattern;
    pattern.remove_suffix(1);
    return path.starts_with(pattern);
}

bool is_malformed(const error_code& error) {
    static const auto& http_errors = http::make_error_code(http::error::bad_method).category();
    return error.category() == http_errors && error != http::error::end_of_stream &&
           error != http::error::partial_message;
}

// State of a connection that decides whether it is closed to make room for another.
struct ConnectionState {
    std::atomic<std::chrono::steady_clock::time_point> idle_since = std::chrono::steady_clock::now();
    std::atomic<bool> is_trusted = false;

    void record_request() {
        idle_since = std::chrono::steady_clock::now();
        is_trusted = false;
    }
};

using Head = http::request_parser<http::empty_body>;

// Sends "100 Continue" if the client waits for it before sending the body.
error_code send_continue(Socket& socket, std::string_view expected) {
    error_code error;
    if (base::ascii_lower(expected) != "100-continue") return error;
    http::response<http::empty_body> continue_response{http::status::continue_, 11};
    http::write(socket, continue_response, error);
    return error;
}

class RequestBody final : public BodyReader {
  public:
    RequestBody(Socket& socket, boost::beast::flat_buffer& buffer, Head&& head,
                ConnectionState& connection_state)
        : socket_(socket), buffer_(buffer), parser_(std::move(head)), connection_state_(connection_state) {}
    ~RequestBody() = default;

    std::string_view read() override {
        if (!std::exchange(has_begun_, true) && !parser_.is_done())
            send_continue(socket_, parser_.get()[http::field::expect]);
        piece_.resize(64 * 1024);
        std::size_t count = 0;
        while (count == 0 && !parser_.is_done()) {
            auto& body = parser_.get().body();
            body.data = piece_.data();
            body.size = piece_.size();
            error_code error;
            http::read(socket_, buffer_, parser_, error);
            if (error && error != http::error::need_buffer) throw boost::system::system_error{error};
            count = piece_.size() - body.size;
        }
        return std::string_view{piece_}.substr(0, count);
    }

    std::optional<std::string> read_all(std::size_t max_bytes, std::chrono::milliseconds timeout) override {
        if (parser_.content_length().value_or(0) > max_bytes) return std::nullopt;
        socket_.set_time_limit(timeout);
        std::string body;
        try {
            for (std::string_view piece = read(); !piece.empty() && body.size() <= max_bytes; piece = read())
                body += piece;
        } catch (const boost::system::system_error&) {
            return std::nullopt;
        }
        socket_.set_time_limit(std::nullopt);
        if (body.size() > max_bytes) return std::nullopt;
        return body;
    }

    void trust() override { connection_state_.is_trusted = true; }

    // Whether the whole request was read, so that the next one can follow.
    bool is_done() const { return parser_.is_done(); }

  private:
    Socket& socket_;
    boost::beast::flat_buffer& buffer_;
    http::request_parser<http::buffer_body> parser_;
    ConnectionState& connection_state_;
    std::string piece_;
    bool has_begun_ = false;
};

// Serves the requests of a connection, one after the other.
class ConnectionHandler {
  public:
    ConnectionHandler(Socket& socket, const std::vector<Route>& routes,
                      std::chrono::milliseconds header_timeout, ConnectionState& connection_state,
                      std::string peer, std::stop_token stop)
        : socket_(socket),
          routes_(routes),
          header_timeout_(header_timeout),
          connection_state_(connection_state),
          peer_(std::move(peer)),
          stop_(std::move(stop)) {}

    void run() {
        while (!stop_.stop_requested() && serve_request()) {
        }
    }

  private:
    using Parser = http::request_parser<http::string_body>;

    bool serve_request() {
        if (buffer_.size() == 0 && !socket_.wait_for_bytes()) return false;
        Head head;
        head.body_limit(boost::none);  // until the route is known
        error_code error;
        socket_.set_time_limit(header_timeout_);
        http::read_header(socket_, buffer_, head, error);
        socket_.set_time_limit(std::nullopt);
        if (is_malformed(error)) return send_error(400);
        if (error) return false;
        connection_state_.record_request();

        ServerRequest request = read_head(head.get());
        const Route* const route = find_route(request);
        if (!route) return false;
        if (route->streams_body) return serve_streamed(std::move(head), *route, request);
        Parser parser{std::move(head)};
        if (!read_body(parser, *route, request)) return false;
        const bool keep_alive = parser.get().keep_alive();

        const ServerResponse answer = run_route(*route, request);
        if (answer.on_web_socket) return serve_web_socket(parser.release(), answer, route->max_body);
        return send_response(answer, request, keep_alive) && keep_alive;
    }

    // For a route that reads the body itself. If it leaves some unread, the connection ends, because that
    // would be taken for the next request.
    bool serve_streamed(Head&& head, const Route& route, ServerRequest& request) {
        const bool client_keeps_alive = head.get().keep_alive();
        RequestBody request_body{socket_, buffer_, std::move(head), connection_state_};
        request.body_reader = &request_body;
        const ServerResponse answer = run_route(route, request);
        socket_.set_time_limit(std::nullopt);
        const bool keep_alive = client_keeps_alive && request_body.is_done();
        return send_response(answer, request, keep_alive) && keep_alive;
    }

    bool send_response(const ServerResponse& answer, const ServerRequest& request, bool keep_alive) {
        const bool head_only = request.method == "HEAD";
        return answer.stream ? stream(answer, head_only) : reply(answer, head_only, keep_alive);
    }

    ServerRequest read_head(const http::request<http::empty_body>& head) const {
        ServerRequest request;
        request.method = std::string{head.method_string()};
        const std::string_view target{head.target().data(), head.target().size()};
        request.target = target;
        const auto mark = target.find('?');
        request.path = percent_decode(target.substr(0, mark));
        if (mark != std::string_view::npos) request.query = target.substr(mark + 1);
        for (const auto& field : head)
            request.headers.emplace_back(std::string{field.name_string()}, std::string{field.value()});
        request.peer = peer_;
        request.stop = stop_;
        return request;
    }

    const Route* find_route(const ServerRequest& request) {
        bool is_known = false;
        for (const Route& route : routes_) {
            if (!matches(route, request.path)) continue;
            is_known = true;
            if (route.method.empty() || route.method == request.method ||
                (route.method == "GET" && request.method == "HEAD"))
                return &route;
        }
        send_error(is_known ? 405 : 404);
        return nullptr;
    }

    bool read_body(Parser& parser, const Route& route, ServerRequest& request) {
        if (parser.content_length().value_or(0) > route.max_body) return send_error(413);
        parser.body_limit(route.max_body);
        error_code error = send_continue(socket_, request.header("expect"));
        if (!error) http::read(socket_, buffer_, parser, error);
        if (error == http::error::body_limit) return send_error(413);
        request.body = parser.get().body();
        return !error;
    }

    // Sends an error status and returns false to end the connection, as the rest of the request isn't read.
    bool send_error(int status) {
        reply(make_response("text/plain; charset=utf-8",
                            std::string{http::obsolete_reason(http::status(status))}, status),
              false, false);
        return false;
    }

    bool reply(const ServerResponse& answer, bool head_only, bool keep_alive) {
        http::response<http::span_body<const char>> response;
        set_head(response, answer);
        response.keep_alive(keep_alive);
        response.content_length(answer.body.size());
        if (!head_only) response.body() = {answer.body.data(), answer.body.size()};
        error_code error;
        http::write(socket_, response, error);
        return !error;
    }

    bool stream(const ServerResponse& answer, bool head_only) {
        http::response<http::empty_body> head;
        set_head(head, answer);
        if (answer.length)
            head.content_length(*answer.length);
        else
            head.chunked(true);
        http::response_serializer<http::empty_body> serializer{head};
        error_code error;
        http::write_header(socket_, serializer, error);
        if (error || head_only) return !error;
        Body body{socket_, answer.length};
        try {
            answer.stream(body);
        } catch (const std::exception&) {
            return false;  // closes the connection, which tells the client that the body is incomplete
        }
        return body.finish();
    }

    bool serve_web_socket(const http::request<http::string_body>& request, const ServerResponse& answer,
                          std::size_t max_bytes) {
        if (!boost::beast::websocket::is_upgrade(request)) return send_error(426);
        run_web_socket(socket_, request, max_bytes, answer.on_web_socket);
        return false;
    }

    Socket& socket_;
    const std::vector<Route>& routes_;
    const std::chrono::milliseconds header_timeout_;
    ConnectionState& connection_state_;
    const std::string peer_;
    const std::stop_token stop_;
    boost::beast::flat_buffer buffer_;
};

std::string ip_text(const sockaddr_storage& address) {
    char text[INET6_ADDRSTRLEN] = "";
    const void* const ip =
        address.ss_family == AF_INET
            ? static_cast<const void*>(&reinterpret_cast<const sockaddr_in&>(address).sin_addr)
            : &reinterpret_cast<const sockaddr_in6&>(address).sin6_addr;
    ::inet_ntop(address.ss_family, ip, text, sizeof text);
    return text;
}

base::Descriptor listen_at(const std::string& address, int port) {
    sockaddr_in endpoint{};
    endpoint.sin_family = AF_INET;
    endpoint.sin_port = htons(static_cast<std::uint16_t>(port));
    base::Descriptor listener{::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)};
    const int yes = 1;
    ::setsockopt(listener.get(), SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
    if (!listener || ::inet_pton(AF_INET, address.c_str(), &endpoint.sin_addr) != 1 ||
        ::bind(listener.get(), reinterpret_cast<const sockaddr*>(&endpoint), sizeof endpoint) != 0 ||
        ::listen(listener.get(), SOMAXCONN) != 0)
        throw Failure{"Port " + std::to_string(port) + " cannot be used"};
    return listener;
}

}  // namespace

struct Server::State {
    struct Connection {
        base::Descriptor descriptor;
        ConnectionState connection_state;
        std::jthread thread;
        bool is_closing = false;
        bool ended = false;
    };

    std::vector<Route> routes;
    Options options;
    base::Descriptor listener;
    std::stop_source stop;
    std::mutex mutex;
    std::condition_variable changed;
    std::list<Connection> connections GUARDED_BY(mutex);
    std::jthread accept_thread;

    void accept_all() {
        while (!stop.stop_requested()) {
            sockaddr_storage peer{};
            socklen_t size = sizeof peer;
            base::Descriptor client{
                ::accept4(listener.get(), reinterpret_cast<sockaddr*>(&peer), &size, SOCK_CLOEXEC)};
            if (client) {
                start(std::move(client), ip_text(peer));
            } else if (errno == EMFILE || errno == ENFILE || errno == ENOMEM || errno == ENOBUFS) {
                std::this_thread::sleep_for(std::chrono::milliseconds{50});  // until resources are free
            }
        }
    }

    void start(base::Descriptor client, std::string peer) {
        const int yes = 1;
        ::setsockopt(client.get(), IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes);
        std::unique_lock lock{mutex};
        changed.wait(lock, [&]() NEEDS_LOCK(mutex) {
            connections.remove_if([](const Connection& connection) { return connection.ended; });
            if (connections.size() < options.max_connections || stop.stop_requested()) return true;
            if (options.closes_idle_connections) close_idlest();
            return false;
        });
        if (stop.stop_requested()) return;
        Connection& connection = connections.emplace_back();
        connection.descriptor = std::move(client);
        try {
            connection.thread =
                std::jthread{[this, &connection, peer = std::move(peer)] { serve(connection, peer); }};
        } catch (const std::system_error&) {
            connections.pop_back();  // no more threads: closes the connection
        }
    }

    void close_idlest() NEEDS_LOCK(mutex) {
        Connection* idlest = nullptr;
        for (Connection& connection : connections) {
            if (connection.connection_state.is_trusted || connection.is_closing) continue;
            if (!idlest ||
                connection.connection_state.idle_since.load() < idlest->connection_state.idle_since.load())
                idlest = &connection;
        }
        if (!idlest) return;
        idlest->is_closing = true;
        ::shutdown(idlest->descriptor.get(), SHUT_RDWR);
    }

    void serve(Connection& connection, const std::string& peer) {
        if (!options.this_user_only || is_from_this_user(connection.descriptor.get())) {
            Socket socket{connection.descriptor.get(), options.io_timeout};
            ConnectionHandler{socket, routes,          options.header_timeout, connection.connection_state,
                              peer,   stop.get_token()}
                .run();
            socket.close_gracefully();
        } else {
            ::shutdown(connection.descriptor.get(), SHUT_RDWR);
        }
        const std::lock_guard lock{mutex};
        connection.ended = true;
        changed.notify_all();
    }
};

Server::Server(std::vector<Route> routes, const Options& options) : state_(std::make_unique<State>()) {
    state_->routes = std::move(routes);
    state_->options = options;
    state_->listener = listen_at(options.address, options.port);
    state_->accept_thread = std::jthread{[state = state_.get()] { state->accept_all(); }};
}

Server::~Server() {
    {
        const std::lock_guard lock{state_->mutex};
        state_->stop.request_stop();
        for (const auto& connection : state_->connections)
            ::shutdown(connection.descriptor.get(), SHUT_RDWR);
    }
    state_->changed.notify_all();
    ::shutdown(state_->listener.get(), SHUT_RDWR);  // wakes accept4()
    state_->accept_thread.join();
    std::list<State::Connection> last;  // joined without the lock, which the threads take at their end
    const std::lock_guard lock{state_->mutex};
    last.swap(state_->connections);
}

int Server::port() const {
    sockaddr_in endpoint{};
    socklen_t size = sizeof endpoint;
    ::getsockname(state_->listener.get(), reinterpret_cast<sockaddr*>(&endpoint), &size);
    return ntohs(endpoint.sin_port);
}

ServerResponse make_response(std::string_view type, std::string body, int status) {
    return {.status = status, .headers = {{"Content-Type", std::string{type}}}, .body = std::move(body)};
}

std::optional<std::string> ServerRequest::parameter(std::string_view name) const {
    for (auto& [given, value] : decode_fields(query))
        if (given == name) return std::move(value);
    return std::nullopt;
}

bool Stream::event(std::string_view data, std::string_view name) {
    std::string text;
    if (!name.empty()) text += "event: " + std::string{name} + "\n";
    for (const std::string_view line : base::split(data, '\n'))
        text += "data: " + std::string{line} + "\n";
    return write(text + "\n");
}

}  // namespace net

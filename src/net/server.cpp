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
#include "net/caller.h"
#include "net/form.h"
#include "net/server_socket.h"
#include "net/url.h"

namespace net {

namespace http = boost::beast::http;
using boost::system::error_code;

namespace {

template <class Body>
void set_head(http::response<Body>& head, const Answer& answer) {
    head.result(static_cast<unsigned>(answer.status));
    for (const auto& [name, value] : answer.headers)
        head.insert(name, value);
}

// A response body that is sent piece by piece. Without a known length, each piece is a chunk, so that the
// client gets it at once.
class Body final : public Stream {
  public:
    Body(Socket& socket, std::optional<std::uint64_t> length) : socket_(socket), left_(length) {}

    bool write(std::string_view bytes) override {
        const std::lock_guard held{mutex_};
        if (bytes.empty() || error_) return !error_;
        if (left_) {
            bytes = bytes.substr(0, *left_);
            *left_ -= bytes.size();
            asio::write(socket_, asio::buffer(bytes), error_);
        } else {
            asio::write(socket_, http::make_chunk(asio::buffer(bytes)), error_);
        }
        return !error_;
    }
    // Ends the body. Returns whether the client got all of it.
    bool finish() {
        const std::lock_guard held{mutex_};
        if (left_) return !error_ && *left_ == 0;
        if (!error_) asio::write(socket_, http::make_chunk_last(), error_);
        return !error_;
    }

  private:
    Socket& socket_;
    std::optional<std::uint64_t> left_ GUARDED_BY(mutex_);
    std::mutex mutex_;
    error_code error_ GUARDED_BY(mutex_);
};

Answer run_route(const Route& route, const Incoming& request) {
    try {
        return route.run(request);
    } catch (const Failure& failure) {
        return answer("text/plain; charset=utf-8", failure.what(), 500);
    } catch (const std::exception&) {
        return answer("text/plain; charset=utf-8", "The request failed", 500);
    }
}

bool fits(const Route& route, std::string_view path) {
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
struct Standing {
    std::atomic<std::chrono::steady_clock::time_point> quiet_since = std::chrono::steady_clock::now();
    std::atomic<bool> is_trusted = false;

    void note_request() {
        quiet_since = std::chrono::steady_clock::now();
        is_trusted = false;
    }
};

using Head = http::request_parser<http::empty_body>;

// Sends "100 Continue" if the client waits for it before sending the body.
error_code agree_to_go_on(Socket& socket, std::string_view expected) {
    error_code error;
    if (base::ascii_lower(expected) != "100-continue") return error;
    http::response<http::empty_body> go_on{http::status::continue_, 11};
    http::write(socket, go_on, error);
    return error;
}

class Rest final : public Arriving {
  public:
    Rest(Socket& socket, boost::beast::flat_buffer& buffer, Head&& head, Standing& standing)
        : socket_(socket), buffer_(buffer), parser_(std::move(head)), standing_(standing) {}
    ~Rest() = default;

    std::string_view read() override {
        if (!std::exchange(has_begun_, true) && !parser_.is_done())
            agree_to_go_on(socket_, parser_.get()[http::field::expect]);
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

    std::optional<std::string> read_all(std::size_t most, std::chrono::milliseconds time) override {
        if (parser_.content_length().value_or(0) > most) return std::nullopt;
        socket_.limit(time);
        std::string body;
        try {
            for (std::string_view piece = read(); !piece.empty() && body.size() <= most; piece = read())
                body += piece;
        } catch (const boost::system::system_error&) {
            return std::nullopt;
        }
        socket_.limit(std::nullopt);
        if (body.size() > most) return std::nullopt;
        return body;
    }

    void trust() override { standing_.is_trusted = true; }

    // Whether the whole request was read, so that the next one can follow.
    bool is_done() const { return parser_.is_done(); }

  private:
    Socket& socket_;
    boost::beast::flat_buffer& buffer_;
    http::request_parser<http::buffer_body> parser_;
    Standing& standing_;
    std::string piece_;
    bool has_begun_ = false;
};

// Serves the requests of a connection, one after the other.
class Conversation {
  public:
    Conversation(Socket& socket, const std::vector<Route>& routes, std::chrono::milliseconds head_time,
                 Standing& standing, std::string peer, std::stop_token stop)
        : socket_(socket),
          routes_(routes),
          head_time_(head_time),
          standing_(standing),
          peer_(std::move(peer)),
          stop_(std::move(stop)) {}

    void run() {
        while (!stop_.stop_requested() && serve_one()) {
        }
    }

  private:
    using Parser = http::request_parser<http::string_body>;

    bool serve_one() {
        if (buffer_.size() == 0 && !socket_.wait_for_bytes()) return false;
        Head head;
        head.body_limit(boost::none);  // until the route is known
        error_code error;
        socket_.limit(head_time_);
        http::read_header(socket_, buffer_, head, error);
        socket_.limit(std::nullopt);
        if (is_malformed(error)) return refuse(400);
        if (error) return false;
        standing_.note_request();

        Incoming request = read_head(head.get());
        const Route* const route = find_route(request);
        if (!route) return false;
        if (route->reads_itself) return serve_early(std::move(head), *route, request);
        Parser parser{std::move(head)};
        if (!read_body(parser, *route, request)) return false;
        const bool goes_on = parser.get().keep_alive();

        const Answer answer = run_route(*route, request);
        if (answer.talk) return talk(parser.release(), answer, route->most_body);
        return give(answer, request, goes_on) && goes_on;
    }

    // For a route that reads the body itself. If it leaves some unread, the connection ends, because that
    // would be taken for the next request.
    bool serve_early(Head&& head, const Route& route, Incoming& request) {
        const bool is_kept = head.get().keep_alive();
        Rest rest{socket_, buffer_, std::move(head), standing_};
        request.rest = &rest;
        const Answer answer = run_route(route, request);
        socket_.limit(std::nullopt);
        const bool goes_on = is_kept && rest.is_done();
        return give(answer, request, goes_on) && goes_on;
    }

    bool give(const Answer& answer, const Incoming& request, bool goes_on) {
        const bool head_only = request.method == "HEAD";
        return answer.stream ? stream(answer, head_only) : reply(answer, head_only, goes_on);
    }

    Incoming read_head(const http::request<http::empty_body>& head) const {
        Incoming request;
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

    const Route* find_route(const Incoming& request) {
        bool is_known = false;
        for (const Route& route : routes_) {
            if (!fits(route, request.path)) continue;
            is_known = true;
            if (route.method.empty() || route.method == request.method ||
                (route.method == "GET" && request.method == "HEAD"))
                return &route;
        }
        refuse(is_known ? 405 : 404);
        return nullptr;
    }

    bool read_body(Parser& parser, const Route& route, Incoming& request) {
        if (parser.content_length().value_or(0) > route.most_body) return refuse(413);
        parser.body_limit(route.most_body);
        error_code error = agree_to_go_on(socket_, request.header("expect"));
        if (!error) http::read(socket_, buffer_, parser, error);
        if (error == http::error::body_limit) return refuse(413);
        request.body = parser.get().body();
        return !error;
    }

    // Sends an error status and returns false to end the connection, as the rest of the request isn't read.
    bool refuse(int status) {
        reply(answer("text/plain; charset=utf-8", std::string{http::obsolete_reason(http::status(status))},
                     status),
              false, false);
        return false;
    }

    bool reply(const Answer& answer, bool head_only, bool goes_on) {
        http::response<http::span_body<const char>> response;
        set_head(response, answer);
        response.keep_alive(goes_on);
        response.content_length(answer.body.size());
        if (!head_only) response.body() = {answer.body.data(), answer.body.size()};
        error_code error;
        http::write(socket_, response, error);
        return !error;
    }

    bool stream(const Answer& answer, bool head_only) {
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

    bool talk(const http::request<http::string_body>& request, const Answer& answer, std::size_t most) {
        if (!boost::beast::websocket::is_upgrade(request)) return refuse(426);
        run_web_socket(socket_, request, most, answer.talk);
        return false;
    }

    Socket& socket_;
    const std::vector<Route>& routes_;
    const std::chrono::milliseconds head_time_;
    Standing& standing_;
    const std::string peer_;
    const std::stop_token stop_;
    boost::beast::flat_buffer buffer_;
};

std::string text_of(const sockaddr_storage& address) {
    char text[INET6_ADDRSTRLEN] = "";
    const void* const ip =
        address.ss_family == AF_INET
            ? static_cast<const void*>(&reinterpret_cast<const sockaddr_in&>(address).sin_addr)
            : &reinterpret_cast<const sockaddr_in6&>(address).sin6_addr;
    ::inet_ntop(address.ss_family, ip, text, sizeof text);
    return text;
}

base::Descriptor listen_at(const std::string& address, int port) {
    sockaddr_in place{};
    place.sin_family = AF_INET;
    place.sin_port = htons(static_cast<std::uint16_t>(port));
    base::Descriptor listener{::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)};
    const int yes = 1;
    ::setsockopt(listener.get(), SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
    if (!listener || ::inet_pton(AF_INET, address.c_str(), &place.sin_addr) != 1 ||
        ::bind(listener.get(), reinterpret_cast<const sockaddr*>(&place), sizeof place) != 0 ||
        ::listen(listener.get(), SOMAXCONN) != 0)
        throw Failure{"Port " + std::to_string(port) + " cannot be used"};
    return listener;
}

}  // namespace

struct Server::State {
    struct Connection {
        base::Descriptor descriptor;
        Standing standing;
        std::jthread thread;
        bool is_dismissed = false;
        bool ended = false;
    };

    std::vector<Route> routes;
    Options options;
    base::Descriptor listener;
    std::stop_source stop;
    std::mutex mutex;
    std::condition_variable changed;
    std::list<Connection> connections GUARDED_BY(mutex);
    std::jthread accepting;

    void accept_all() {
        while (!stop.stop_requested()) {
            sockaddr_storage peer{};
            socklen_t size = sizeof peer;
            base::Descriptor client{
                ::accept4(listener.get(), reinterpret_cast<sockaddr*>(&peer), &size, SOCK_CLOEXEC)};
            if (client) {
                start(std::move(client), text_of(peer));
            } else if (errno == EMFILE || errno == ENFILE || errno == ENOMEM || errno == ENOBUFS) {
                std::this_thread::sleep_for(std::chrono::milliseconds{50});  // until resources are free
            }
        }
    }

    void start(base::Descriptor client, std::string peer) {
        const int yes = 1;
        ::setsockopt(client.get(), IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes);
        std::unique_lock held{mutex};
        changed.wait(held, [&]() NEEDS_LOCK(mutex) {
            connections.remove_if([](const Connection& connection) { return connection.ended; });
            if (connections.size() < options.connections || stop.stop_requested()) return true;
            if (options.makes_room) dismiss_quietest();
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

    void dismiss_quietest() NEEDS_LOCK(mutex) {
        Connection* quietest = nullptr;
        for (Connection& connection : connections) {
            if (connection.standing.is_trusted || connection.is_dismissed) continue;
            if (!quietest || connection.standing.quiet_since.load() < quietest->standing.quiet_since.load())
                quietest = &connection;
        }
        if (!quietest) return;
        quietest->is_dismissed = true;
        ::shutdown(quietest->descriptor.get(), SHUT_RDWR);
    }

    void serve(Connection& connection, const std::string& peer) {
        if (!options.this_user_only || is_from_this_user(connection.descriptor.get())) {
            Socket socket{connection.descriptor.get(), options.patience};
            Conversation{socket, routes, options.head_time, connection.standing, peer, stop.get_token()}
                .run();
            socket.end();
        } else {
            ::shutdown(connection.descriptor.get(), SHUT_RDWR);
        }
        const std::lock_guard held{mutex};
        connection.ended = true;
        changed.notify_all();
    }
};

Server::Server(std::vector<Route> routes, const Options& options) : state_(std::make_unique<State>()) {
    state_->routes = std::move(routes);
    state_->options = options;
    state_->listener = listen_at(options.address, options.port);
    state_->accepting = std::jthread{[state = state_.get()] { state->accept_all(); }};
}

Server::~Server() {
    {
        const std::lock_guard held{state_->mutex};
        state_->stop.request_stop();
        for (const auto& connection : state_->connections)
            ::shutdown(connection.descriptor.get(), SHUT_RDWR);
    }
    state_->changed.notify_all();
    ::shutdown(state_->listener.get(), SHUT_RDWR);  // wakes accept4()
    state_->accepting.join();
    std::list<State::Connection> last;  // joined without the lock, which the threads take at their end
    const std::lock_guard held{state_->mutex};
    last.swap(state_->connections);
}

int Server::port() const {
    sockaddr_in place{};
    socklen_t size = sizeof place;
    ::getsockname(state_->listener.get(), reinterpret_cast<sockaddr*>(&place), &size);
    return ntohs(place.sin_port);
}

Answer answer(std::string_view type, std::string body, int status) {
    return {.status = status, .headers = {{"Content-Type", std::string{type}}}, .body = std::move(body)};
}

std::optional<std::string> Incoming::parameter(std::string_view name) const {
    for (auto& [given, value] : read_fields(query))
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

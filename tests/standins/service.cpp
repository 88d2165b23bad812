#include "standins/service.h"

#include <arpa/inet.h>
#include <atomic>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>

#include "base/json.h"

namespace standins {

namespace {

std::string local_address(int port) {
    return "http://127.0.0.1:" + std::to_string(port);
}

void wait_for(const std::stop_token& stop) {
    std::mutex mutex;
    std::condition_variable_any changed;
    std::unique_lock lock{mutex};
    changed.wait(lock, stop, [] { return false; });
}

bool matches(std::string_view pattern, std::string_view path) {
    if (!pattern.ends_with('*')) return path == pattern;
    return path.starts_with(pattern.substr(0, pattern.size() - 1));
}

}  // namespace

Service::Service()
    : server_({{.method = "",
                .path = "*",
                .handler = [this](const net::ServerRequest& request) { return answer(request); },
                .max_body = 256u << 20}}) {}

std::string Service::address() const {
    return local_address(server_.port());
}

void Service::on(const std::string& path, Handler handler) {
    const std::lock_guard lock{mutex_};
    handlers_.insert(handlers_.begin(), {path, std::move(handler)});
}

void Service::on(const std::string& path, std::vector<net::ServerResponse> answers) {
    on(path, [answers = std::move(answers), next = std::make_shared<std::atomic_size_t>(0)](const auto&) {
        return answers[std::min(next->fetch_add(1), answers.size() - 1)];
    });
}

void Service::intercept(Interceptor interceptor) {
    const std::lock_guard lock{mutex_};
    interceptor_ = std::move(interceptor);
}

std::vector<net::ServerRequest> Service::requests() const {
    const std::lock_guard lock{mutex_};
    return requests_;
}

net::ServerRequest Service::wait_for_request(std::size_t number) {
    std::unique_lock lock{mutex_};
    changed_.wait(lock, [&] { return requests_.size() > number; });
    return requests_[number];
}

net::ServerResponse Service::json(const Json& body, int status) {
    return net::make_response("application/json", base::serialize_json(body), status);
}

net::ServerResponse Service::answer(const net::ServerRequest& request) {
    Handler handler;
    Interceptor interceptor;
    {
        const std::lock_guard lock{mutex_};
        requests_.push_back(request);
        interceptor = interceptor_;
        for (const auto& [path, scripted_handler] : handlers_) {
            if (!matches(path, request.path)) continue;
            handler = scripted_handler;
            break;
        }
    }
    changed_.notify_all();
    if (interceptor)
        if (auto answered = interceptor(request)) return std::move(*answered);
    return handler ? handler(request) : net::make_response("text/plain", "Not Found", 404);
}

Handler silent() {
    return [](const net::ServerRequest& request) {
        wait_for(request.stop);
        return net::ServerResponse{};
    };
}

Handler endless(std::string piece) {
    return [piece](const net::ServerRequest&) {
        return net::ServerResponse{.stream = [piece](net::Stream& stream) {
            while (stream.write(piece)) {
            }
        }};
    };
}

Handler streaming(std::vector<std::string> pieces) {
    return [pieces](const net::ServerRequest&) {
        return net::ServerResponse{.headers = {{"Content-Type", "text/event-stream"}},
                                   .stream = [pieces](net::Stream& stream) {
                                       for (const auto& piece : pieces)
                                           stream.write(piece);
                                   }};
    };
}

Handler stalling(std::vector<std::string> pieces) {
    return [pieces](const net::ServerRequest& request) {
        return net::ServerResponse{.headers = {{"Content-Type", "text/event-stream"}},
                                   .stream = [pieces, stop = request.stop](net::Stream& stream) {
                                       for (const auto& piece : pieces)
                                           stream.write(piece);
                                       wait_for(stop);
                                   }};
    };
}

RawPort::RawPort(std::optional<std::string> bytes, bool accepts_second)
    : socket_(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)),
      bytes_(bytes.value_or("")),
      accepts_second_(accepts_second) {
    sockaddr_in socket_address{};
    socket_address.sin_family = AF_INET;
    socket_address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    if (::bind(socket_.get(), reinterpret_cast<const sockaddr*>(&socket_address), sizeof socket_address) != 0)
        throw std::runtime_error{"no free port"};
    if (!bytes) return;  // bound, but refuses connections
    ::listen(socket_.get(), 16);
    thread_ = std::jthread{[this] { serve(); }};
}

RawPort::~RawPort() {
    ::shutdown(socket_.get(), SHUT_RDWR);
}

std::string RawPort::address() const {
    sockaddr_in socket_address{};
    socklen_t size = sizeof socket_address;
    ::getsockname(socket_.get(), reinterpret_cast<sockaddr*>(&socket_address), &size);
    return local_address(ntohs(socket_address.sin_port));
}

void RawPort::serve() {
    for (;;) {
        const base::Descriptor client{::accept4(socket_.get(), nullptr, nullptr, SOCK_CLOEXEC)};
        if (!client) return;
        char request[65536];
        if (::recv(client.get(), request, sizeof request, 0) <= 0) continue;
        ++request_count_;
        ::send(client.get(), bytes_.data(), bytes_.size(), MSG_NOSIGNAL);
        if (!accepts_second_) continue;
        pollfd events[] = {{client.get(), POLLIN, 0}, {socket_.get(), POLLIN, 0}};
        ::poll(events, 2, -1);
        if (events[0].revents && ::recv(client.get(), request, sizeof request, 0) > 0) ++request_count_;
    }
}

}  // namespace standins

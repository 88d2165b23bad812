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
    std::unique_lock held{mutex};
    changed.wait(held, stop, [] { return false; });
}

bool fits(std::string_view pattern, std::string_view path) {
    if (!pattern.ends_with('*')) return path == pattern;
    return path.starts_with(pattern.substr(0, pattern.size() - 1));
}

}  // namespace

Service::Service()
    : server_({{.method = "",
                .path = "*",
                .run = [this](const net::Incoming& request) { return answer(request); },
                .most_body = 256u << 20}}) {}

std::string Service::address() const {
    return local_address(server_.port());
}

void Service::on(const std::string& path, Play play) {
    const std::lock_guard held{mutex_};
    plays_.insert(plays_.begin(), {path, std::move(play)});
}

void Service::on(const std::string& path, std::vector<net::Answer> answers) {
    on(path, [answers = std::move(answers), next = std::make_shared<std::atomic_size_t>(0)](const auto&) {
        return answers[std::min(next->fetch_add(1), answers.size() - 1)];
    });
}

void Service::answer_first(First first) {
    const std::lock_guard held{mutex_};
    first_ = std::move(first);
}

std::vector<net::Incoming> Service::requests() const {
    const std::lock_guard held{mutex_};
    return requests_;
}

net::Incoming Service::wait_for_request(std::size_t number) {
    std::unique_lock held{mutex_};
    changed_.wait(held, [&] { return requests_.size() > number; });
    return requests_[number];
}

net::Answer Service::json(const Json& body, int status) {
    return net::answer("application/json", base::write_json(body), status);
}

net::Answer Service::answer(const net::Incoming& request) {
    Play play;
    First first;
    {
        const std::lock_guard held{mutex_};
        requests_.push_back(request);
        first = first_;
        for (const auto& [path, told] : plays_) {
            if (!fits(path, request.path)) continue;
            play = told;
            break;
        }
    }
    changed_.notify_all();
    if (first)
        if (auto answered = first(request)) return std::move(*answered);
    return play ? play(request) : net::answer("text/plain", "Not Found", 404);
}

Play silent() {
    return [](const net::Incoming& request) {
        wait_for(request.stop);
        return net::Answer{};
    };
}

Play endless(std::string piece) {
    return [piece](const net::Incoming&) {
        return net::Answer{.stream = [piece](net::Stream& stream) {
            while (stream.write(piece)) {
            }
        }};
    };
}

Play streaming(std::vector<std::string> pieces) {
    return [pieces](const net::Incoming&) {
        return net::Answer{.headers = {{"Content-Type", "text/event-stream"}},
                           .stream = [pieces](net::Stream& stream) {
                               for (const auto& piece : pieces)
                                   stream.write(piece);
                           }};
    };
}

Play stalling(std::vector<std::string> pieces) {
    return [pieces](const net::Incoming& request) {
        return net::Answer{.headers = {{"Content-Type", "text/event-stream"}},
                           .stream = [pieces, stop = request.stop](net::Stream& stream) {
                               for (const auto& piece : pieces)
                                   stream.write(piece);
                               wait_for(stop);
                           }};
    };
}

RawPort::RawPort(std::optional<std::string> bytes, bool takes_second)
    : socket_(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)),
      bytes_(bytes.value_or("")),
      takes_second_(takes_second) {
    sockaddr_in place{};
    place.sin_family = AF_INET;
    place.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    if (::bind(socket_.get(), reinterpret_cast<const sockaddr*>(&place), sizeof place) != 0)
        throw std::runtime_error{"no free port"};
    if (!bytes) return;  // bound, but refuses connections
    ::listen(socket_.get(), 16);
    thread_ = std::jthread{[this] { serve(); }};
}

RawPort::~RawPort() {
    ::shutdown(socket_.get(), SHUT_RDWR);
}

std::string RawPort::address() const {
    sockaddr_in place{};
    socklen_t size = sizeof place;
    ::getsockname(socket_.get(), reinterpret_cast<sockaddr*>(&place), &size);
    return local_address(ntohs(place.sin_port));
}

void RawPort::serve() {
    for (;;) {
        const base::Descriptor client{::accept4(socket_.get(), nullptr, nullptr, SOCK_CLOEXEC)};
        if (!client) return;
        char request[65536];
        if (::recv(client.get(), request, sizeof request, 0) <= 0) continue;
        ++taken_;
        ::send(client.get(), bytes_.data(), bytes_.size(), MSG_NOSIGNAL);
        if (!takes_second_) continue;
        pollfd events[] = {{client.get(), POLLIN, 0}, {socket_.get(), POLLIN, 0}};
        ::poll(events, 2, -1);
        if (events[0].revents && ::recv(client.get(), request, sizeof request, 0) > 0) ++taken_;
    }
}

}  // namespace standins

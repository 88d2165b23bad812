#pragma once

// Includes Boost: for the server's own files only.
#include <algorithm>
#include <boost/asio/buffer.hpp>
#include <boost/asio/error.hpp>
#include <boost/asio/write.hpp>
#include <boost/beast/core/buffers_range.hpp>
#include <boost/beast/http/message.hpp>
#include <boost/beast/http/string_body.hpp>
#include <chrono>
#include <functional>
#include <optional>
#include <poll.h>
#include <sys/socket.h>
#include <sys/uio.h>

#include "net/server.h"

namespace net {

namespace asio = boost::asio;

// A blocking socket with time limits. Asio's own sockets support them only for asynchronous calls.
class Socket {
  public:
    Socket(int descriptor, std::chrono::milliseconds max_wait)
        : descriptor_(descriptor), max_wait_(max_wait) {}
    int descriptor() const { return descriptor_; }

    // Sets a time limit for everything that follows. nullopt: only each single wait is limited.
    void set_time_limit(std::optional<std::chrono::milliseconds> time) {
        deadline_.reset();
        if (time) deadline_ = std::chrono::steady_clock::now() + *time;
    }

    bool wait_for_bytes() {
        boost::system::error_code error;
        return wait(POLLIN, error);
    }

    template <class Buffers>
    std::size_t read_some(const Buffers& buffers, boost::system::error_code& error) {
        for (const asio::mutable_buffer buffer : boost::beast::buffers_range_ref(buffers)) {
            if (buffer.size() == 0) continue;
            if (!wait(POLLIN, error)) return 0;
            const ssize_t count = ::recv(descriptor_, buffer.data(), buffer.size(), 0);
            if (count == 0) error = asio::error::eof;
            return checked(count, error);
        }
        return 0;
    }

    template <class Buffers>
    std::size_t write_some(const Buffers& buffers, boost::system::error_code& error) {
        iovec pieces[16];
        msghdr message{};
        message.msg_iov = pieces;
        for (const asio::const_buffer buffer : boost::beast::buffers_range_ref(buffers)) {
            if (message.msg_iovlen == std::size(pieces)) break;
            pieces[message.msg_iovlen++] = {const_cast<void*>(buffer.data()), buffer.size()};
        }
        if (!wait(POLLOUT, error)) return 0;
        return checked(::sendmsg(descriptor_, &message, MSG_NOSIGNAL | MSG_DONTWAIT), error);
    }

    // Required of a stream, but not called here.
    template <class Buffers>
    std::size_t read_some(const Buffers& buffers) {
        return or_throw([&](auto& error) { return read_some(buffers, error); });
    }
    template <class Buffers>
    std::size_t write_some(const Buffers& buffers) {
        return or_throw([&](auto& error) { return write_some(buffers, error); });
    }

    // Ends the connection, but first reads on for a moment: closing it with unread bytes would destroy a
    // response that is still on its way.
    void close_gracefully() {
        ::shutdown(descriptor_, SHUT_WR);
        max_wait_ = std::chrono::milliseconds{500};
        set_time_limit(std::chrono::seconds{5});
        char bytes[16 * 1024];
        boost::system::error_code error;
        while (!error)
            read_some(asio::buffer(bytes), error);
        ::shutdown(descriptor_, SHUT_RDWR);
    }

  private:
    template <class Action>
    static std::size_t or_throw(Action&& action) {
        boost::system::error_code error;
        const std::size_t count = action(error);
        if (error) throw boost::system::system_error{error};
        return count;
    }
    bool wait(short event, boost::system::error_code& error) {
        error = {};
        pollfd wanted{descriptor_, event, 0};
        const int ready = ::poll(&wanted, 1, static_cast<int>(time_left().count()));
        if (ready == 0) error = asio::error::timed_out;
        if (ready < 0) error = {errno, boost::system::system_category()};
        return ready > 0;
    }
    std::chrono::milliseconds time_left() const {
        using std::chrono::milliseconds;
        if (!deadline_) return max_wait_;
        const auto left =
            std::chrono::duration_cast<milliseconds>(*deadline_ - std::chrono::steady_clock::now());
        return std::clamp(left, milliseconds{0}, max_wait_);
    }
    static std::size_t checked(ssize_t count, boost::system::error_code& error) {
        if (count >= 0) return static_cast<std::size_t>(count);
        if (errno != EAGAIN && errno != EINTR) error = {errno, boost::system::system_category()};
        return 0;
    }

    int descriptor_;
    std::chrono::milliseconds max_wait_;
    std::optional<std::chrono::steady_clock::time_point> deadline_;
};

// Accepts the request and runs `handler` to its end.
void run_web_socket(Socket& socket,
                    const boost::beast::http::request<boost::beast::http::string_body>& request,
                    std::size_t max_message, const std::function<void(WebSocket&)>& handler);

}  // namespace net

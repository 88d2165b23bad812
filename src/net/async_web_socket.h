#pragma once

// Includes Boost: only for files that implement WebSockets.
#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/post.hpp>
#include <boost/beast/core/buffers_to_string.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/websocket/stream.hpp>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

#include "net/server.h"

namespace net {

namespace asio = boost::asio;
namespace websocket = boost::beast::websocket;

// One end of a WebSocket, over TCP or TLS. A separate thread does all work on the stream, so that a message
// can be sent while another one is awaited.
template <class Transport>
class AsyncWebSocket : public WebSocket {
  public:
    void send(std::string message) override {
        {
            const std::lock_guard lock{mutex_};
            unsent_ += message.size();
        }
        asio::post(context_, [this, outgoing = std::move(message)]() mutable {
            if (closing_) return;
            outbox_.push_back(std::move(outgoing));
            if (unsent() > max_unsent) return drop_connection();
            if (outbox_.size() == 1) write();
        });
    }

    bool wait_for_capacity(std::size_t unsent) override {
        std::unique_lock lock{mutex_};
        changed_.wait(lock, [&] { return ended_ || unsent_ <= unsent; });
        return !ended_;
    }

    std::optional<std::string> receive() override {
        std::unique_lock lock{mutex_};
        changed_.wait(lock, [&] { return ended_ || !inbox_.empty(); });
        if (inbox_.empty()) return std::nullopt;
        std::string message = std::move(inbox_.front());
        inbox_.pop_front();
        if (inbox_.size() == max_unread - 1 && !ended_) asio::post(context_, [this] { read(); });
        return message;
    }

    void close() override {
        asio::post(context_, [this] {
            if (closing_) return;
            closing_ = true;
            if (outbox_.empty()) send_close();
        });
    }

  protected:
    template <class... Arguments>
    explicit AsyncWebSocket(Arguments&&... arguments)
        : stream_(context_, std::forward<Arguments>(arguments)...) {}
    ~AsyncWebSocket() {
        close();
        if (thread_.joinable()) thread_.join();
    }

    // Starts reading. Call after the handshake.
    void begin() {
        work_.emplace(context_.get_executor());
        read();
        thread_ = std::thread{[this] { context_.run(); }};
    }

    asio::io_context context_{1};
    websocket::stream<Transport> stream_;

    void drop_connection() {
        closing_ = true;
        finish();
    }

  private:
    static constexpr std::size_t max_unread = 64;          // messages; beyond that, the other side must wait
    static constexpr std::size_t max_unsent = 256u << 20;  // bytes; beyond that, the connection is closed

    std::size_t unsent() {
        const std::lock_guard lock{mutex_};
        return unsent_;
    }

    void read() {
        stream_.async_read(buffer_, [this](boost::system::error_code error, std::size_t) {
            const std::lock_guard lock{mutex_};
            if (error) {
                ended_ = true;
            } else {
                inbox_.push_back(boost::beast::buffers_to_string(buffer_.data()));
                buffer_.consume(buffer_.size());
                if (inbox_.size() < max_unread) read();
            }
            changed_.notify_all();
        });
    }

    void write() {
        stream_.async_write(asio::buffer(outbox_.front()),
                            [this](boost::system::error_code error, std::size_t) {
                                if (error) return drop_connection();
                                {
                                    const std::lock_guard lock{mutex_};
                                    unsent_ -= outbox_.front().size();
                                }
                                changed_.notify_all();
                                outbox_.pop_front();
                                if (!outbox_.empty()) return write();
                                if (closing_) send_close();
                            });
    }

    void send_close() {
        stream_.async_close(websocket::close_code::normal, [this](boost::system::error_code) { finish(); });
    }

    // Ends the connection. Stops the context, because the stream's own timers would run for minutes.
    void finish() {
        context_.stop();
        const std::lock_guard lock{mutex_};
        ended_ = true;
        changed_.notify_all();
    }

    std::optional<asio::executor_work_guard<asio::io_context::executor_type>> work_;
    std::thread thread_;

    // Used by the thread only.
    boost::beast::flat_buffer buffer_;
    std::deque<std::string> outbox_;
    bool closing_ = false;

    std::mutex mutex_;
    std::condition_variable changed_;
    std::size_t unsent_ = 0;
    std::deque<std::string> inbox_;
    bool ended_ = false;
};

}  // namespace net

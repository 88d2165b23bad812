#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/post.hpp>
#include <boost/beast/core/buffers_to_string.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/websocket/stream.hpp>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>
#include <unistd.h>

#include "net/server_socket.h"

namespace net {

namespace websocket = boost::beast::websocket;
using asio::ip::tcp;
using boost::system::error_code;

namespace {

constexpr std::size_t most_unread = 64;          // messages, then the client has to wait
constexpr std::size_t most_unsent = 256u << 20;  // bytes, then the client is given up

// All work on the stream happens on one thread of its own, so that a message can be sent while another one is
// awaited.
class Talk final : public WebSocket {
  public:
    Talk(Socket& socket, std::size_t most_message) : stream_(context_), work_(context_.get_executor()) {
        sockaddr_storage own{};
        socklen_t size = sizeof own;
        ::getsockname(socket.descriptor(), reinterpret_cast<sockaddr*>(&own), &size);
        stream_.next_layer().assign(own.ss_family == AF_INET ? tcp::v4() : tcp::v6(),
                                    ::dup(socket.descriptor()));
        stream_.read_message_max(most_message);
        auto limits = websocket::stream_base::timeout::suggested(boost::beast::role_type::server);
        limits.keep_alive_pings = true;
        stream_.set_option(limits);
    }
    ~Talk() {
        close();
        if (thread_.joinable()) thread_.join();
    }

    bool accept(const boost::beast::http::request<boost::beast::http::string_body>& request) {
        error_code error;
        stream_.accept(request, error);
        if (error) return false;
        read();
        thread_ = std::thread{[this] { context_.run(); }};
        return true;
    }

    void send(std::string message) override {
        asio::post(context_, [this, message = std::move(message)]() mutable {
            if (closing_) return;
            unsent_ += message.size();
            outbox_.push_back(std::move(message));
            if (unsent_ > most_unsent) return give_up();
            if (outbox_.size() == 1) write();
        });
    }

    std::optional<std::string> receive() override {
        std::unique_lock held{mutex_};
        changed_.wait(held, [&] { return ended_ || !inbox_.empty(); });
        if (inbox_.empty()) return std::nullopt;
        std::string message = std::move(inbox_.front());
        inbox_.pop_front();
        if (inbox_.size() == most_unread - 1 && !ended_) asio::post(context_, [this] { read(); });
        return message;
    }

    void close() override {
        asio::post(context_, [this] {
            if (closing_) return;
            closing_ = true;
            if (outbox_.empty()) say_goodbye();
        });
    }

  private:
    void read() {
        stream_.async_read(buffer_, [this](error_code error, std::size_t) {
            const std::lock_guard held{mutex_};
            if (error) {
                ended_ = true;
            } else {
                inbox_.push_back(boost::beast::buffers_to_string(buffer_.data()));
                buffer_.consume(buffer_.size());
                if (inbox_.size() < most_unread) read();
            }
            changed_.notify_all();
        });
    }

    void write() {
        stream_.async_write(asio::buffer(outbox_.front()), [this](error_code error, std::size_t) {
            if (error) return give_up();
            unsent_ -= outbox_.front().size();
            outbox_.pop_front();
            if (!outbox_.empty()) return write();
            if (closing_) say_goodbye();
        });
    }

    void say_goodbye() {
        stream_.async_close(websocket::close_code::normal, [this](error_code) { finish(); });
    }

    void give_up() {
        closing_ = true;
        finish();
    }

    // The stream's own timers would go on for minutes.
    void finish() {
        context_.stop();
        const std::lock_guard held{mutex_};
        ended_ = true;
        changed_.notify_all();
    }

    asio::io_context context_{1};
    websocket::stream<tcp::socket> stream_;
    asio::executor_work_guard<asio::io_context::executor_type> work_;
    std::thread thread_;

    // The thread's own.
    boost::beast::flat_buffer buffer_;
    std::deque<std::string> outbox_;
    std::size_t unsent_ = 0;
    bool closing_ = false;

    std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<std::string> inbox_;
    bool ended_ = false;
};

}  // namespace

void run_web_socket(Socket& socket,
                    const boost::beast::http::request<boost::beast::http::string_body>& request,
                    std::size_t most_message, const std::function<void(WebSocket&)>& talk) {
    Talk connection{socket, most_message};
    if (!connection.accept(request)) return;
    try {
        talk(connection);
    } catch (const std::exception&) {
        return;  // closes the connection, which tells the client
    }
}

}  // namespace net

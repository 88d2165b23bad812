#pragma once

#include <chrono>
#include <cstdint>
#include <string>
#include <string_view>

namespace net {

// A connection over TLS for whoever speaks a protocol of their own, such as IMAP. The server has to prove
// that it is `host`. All of it fails with an HttpFailure.
class SecureStream {
  public:
    using Clock = std::chrono::steady_clock;

    // Finding the host and reaching it may take `connect_time`; for TLS there is time until `end`, as for all
    // that follows.
    SecureStream(const std::string& host, std::uint16_t port, std::chrono::milliseconds connect_time,
                 Clock::time_point end);
    ~SecureStream();
    SecureStream(const SecureStream&) = delete;

    void send(std::string_view bytes);
    std::size_t receive(
        std::string& bytes);  // adds what has come, at least one byte, and gives how much it was
    void end_at(Clock::time_point end) { end_ = end; }

  private:
    void connect(const std::string& address);
    void wait(short event);

    void* const easy_;
    int socket_ = -1;
    const std::chrono::milliseconds connect_time_;
    const Clock::time_point began_ = Clock::now();
    Clock::time_point end_;
};

}  // namespace net

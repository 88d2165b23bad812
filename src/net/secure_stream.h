#pragma once

#include <chrono>
#include <cstdint>
#include <string>
#include <string_view>

namespace net {

// A TLS connection for protocols other than HTTP, such as IMAP. The server's certificate must be valid for
// `host`. All functions throw HttpFailure.
class SecureStream {
  public:
    using Clock = std::chrono::steady_clock;

    // `connect_timeout` limits the DNS lookup and the TCP connection. `deadline` is the deadline for TLS and
    // everything after it.
    SecureStream(const std::string& host, std::uint16_t port, std::chrono::milliseconds connect_timeout,
                 Clock::time_point deadline);
    ~SecureStream();
    SecureStream(const SecureStream&) = delete;

    void send(std::string_view bytes);
    std::size_t receive(std::string& bytes);  // waits for data, appends it and returns its size
    void set_deadline(Clock::time_point deadline) { deadline_ = deadline; }

  private:
    void connect(const std::string& address);
    void wait(short event);

    void* const easy_;
    int socket_ = -1;
    const std::chrono::milliseconds connect_timeout_;
    const Clock::time_point began_ = Clock::now();
    Clock::time_point deadline_;
};

}  // namespace net

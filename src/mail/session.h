#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "mail/mailbox.h"
#include "net/secure_stream.h"

namespace mail {

struct RawMessage {
    std::uint32_t id = 0;
    std::string bytes;  // raw message, or only its header
};

struct Folder {
    std::string name;
    bool has_drafts = false;  // according to the server
};

// A signed-in connection to a mailbox. The inbox is opened for reading only, so no message is marked as read.
// Each step fails with its own message, or with the one for a timeout.
class Session {
  public:
    using Clock = net::SecureStream::Clock;

    Session(const Mailbox& mailbox, Clock::time_point end);

    // Returns the ids of the matching messages in the inbox, newest first.
    std::vector<std::uint32_t> search(const std::string& key, const char* failure);

    enum class Extent { header, whole };
    std::vector<RawMessage> fetch(const std::vector<std::uint32_t>& ids, Extent extent);  // newest first

    std::vector<Folder> folders();
    void append(const std::string& folder, std::string_view message);

    void sign_out() noexcept;  // ignores errors

  private:
    using Response = std::vector<std::string>;

    std::string send_command(const std::string& command);  // returns its tag
    void receive_responses(const std::string& tag, const std::function<void(Response)>& on_response);
    void run_command(
        const std::string& command, const std::function<void(Response)>& on_response = [](auto) {});
    Response read_response();
    std::string read_line();
    std::string read_bytes(std::size_t size);
    void receive(std::string& to);

    net::SecureStream stream_;
    std::string received_;
    std::size_t bytes_left_ = 0;  // bytes that the answer to the current command may still have
    int commands_ = 0;
};

}  // namespace mail

#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "mail/mailbox.h"
#include "net/secure_stream.h"

namespace mail {

struct Source {
    std::uint32_t id = 0;
    std::string bytes;  // the message as it came, or its header
};

struct Folder {
    std::string name;
    bool has_drafts = false;  // as the server marks it
};

// A signed-in connection to a mailbox whose inbox is open for reading only: nothing here marks a message as
// read. Each step fails with a sentence of its own, or with the one that says that the time is over.
class Session {
  public:
    using Clock = net::SecureStream::Clock;

    Session(const Mailbox& mailbox, Clock::time_point end);

    // The ids of messages in the inbox, the newest first.
    std::vector<std::uint32_t> search(const std::string& key, const char* failure);

    enum class Extent { header, whole };
    std::vector<Source> fetch(const std::vector<std::uint32_t>& ids, Extent extent);  // the newest first

    std::vector<Folder> folders();
    void append(const std::string& folder, std::string_view message);

    void sign_out() noexcept;  // whatever the server says to it

  private:
    using Answer = std::vector<std::string>;

    std::string begin(const std::string& command);  // gives its tag
    void finish(const std::string& tag, const std::function<void(Answer)>& take);
    void run(
        const std::string& command, const std::function<void(Answer)>& take = [](auto) {});
    Answer next_answer();
    std::string take_line();
    std::string take_bytes(std::size_t size);
    void receive(std::string& to);

    net::SecureStream stream_;
    std::string received_;
    std::size_t room_ = 0;  // bytes that the answer to the current command may still have
    int commands_ = 0;
};

}  // namespace mail

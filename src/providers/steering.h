#pragma once

#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace providers {

// Queue of messages that the user writes to an agent while it works. Each run that can take them opens one
// and passes them on to its program.
class Mailbox {
  public:
    explicit Mailbox(std::string run_id);
    ~Mailbox();  // closes it
    Mailbox(const Mailbox&) = delete;

    // Waits for the next message. Returns nullopt when the mailbox is closed and empty.
    std::optional<std::string> next();
    std::vector<std::string> close();  // accepts no more; returns all messages ever received

  private:
    friend bool steer(std::string_view run_id, std::string_view text);
    struct Box;
    std::shared_ptr<Box> box_;
    std::string run_id_;
};

// Sends a message to a running agent. Returns false if the run takes none (any more): the message then needs
// a run of its own.
bool steer(std::string_view run_id, std::string_view text);

}  // namespace providers

#pragma once

#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace providers {

// Where messages arrive that the person writes to an agent while it works. Each run that can take them opens
// one and hands the lines on to its program.
class Mailbox {
  public:
    explicit Mailbox(std::string run_id);
    ~Mailbox();  // closes it
    Mailbox(const Mailbox&) = delete;

    // Waits for the next message; nothing once the box is closed and all were taken.
    std::optional<std::string> next();
    std::vector<std::string> close();  // no more are taken; gives all that ever came

  private:
    friend bool steer(std::string_view run_id, std::string_view text);
    struct Box;
    std::shared_ptr<Box> box_;
    std::string run_id_;
};

// False when the run takes no message (any more): the request then runs by itself.
bool steer(std::string_view run_id, std::string_view text);

}  // namespace providers

#pragma once

#include <thread>

#include "measure.h"
#include "store/chats/messages.h"
#include "store/workspace.h"

namespace bench {

// Saves a message every 20 ms, as a running agent does. The destructor prints how long that took.
class BackgroundChat {
  public:
    explicit BackgroundChat(store::Workspace& workspace)
        : thread_([this, &workspace](const std::stop_token& stop) {
              workspace.lock()->run("INSERT OR IGNORE INTO conversations VALUES('chat','a','openai',?1)",
                                    store::Blob{store::seal_payload({{"id", "chat"}})});
              while (!stop.stop_requested()) {
                  waits_.push_back(milliseconds([&] { workspace.lock(); }));
                  times_.push_back(milliseconds([&] {
                      append_message(*workspace.lock(), "chat", "assistant", "Still at it", nullptr);
                  }));
                  std::this_thread::sleep_for(std::chrono::milliseconds{20});
              }
          }) {}
    ~BackgroundChat() {
        thread_.request_stop();
        thread_.join();
        print("  waiting for the lock meanwhile", waits_);
        print("  saving a chat message meanwhile", times_);
    }
    BackgroundChat(const BackgroundChat&) = delete;

  private:
    std::vector<double> waits_;
    std::vector<double> times_;
    std::jthread thread_;
};

}  // namespace bench

#pragma once

#include <mutex>
#include <thread>

#include "phone/pages.h"
#include "phone/relay/answer.h"
#include "phone/relay/letters.h"

namespace phone {

// The connection to the relay, through which phones on other networks reach this computer. It stays open
// while the computer is awake, and reconnects automatically.
class Relay {
  public:
    Relay(const Pages& pages, Answering answering, TakenRequests::IsPaired is_paired)
        : pages_(pages), answering_(std::move(answering)), taken_(std::move(is_paired)) {}
    ~Relay() { stop(); }

    void start(const Json& pairing);  // takes the row of pairing.h; replaces an earlier connection
    void stop();
    Json status();  // {connected, error, running}

  private:
    void run(const Json& pairing, const std::stop_token& stop);
    void talk(const Json& pairing, const std::stop_token& stop);
    void switch_to(bool is_running);
    void note_state(bool is_connected, std::optional<std::string> trouble = std::nullopt);

    const Pages& pages_;
    const Answering answering_;
    TakenRequests taken_;  // used by the loop only

    std::mutex mutex_;  // guards the next three members
    bool is_running_ = false;
    bool is_connected_ = false;
    std::string trouble_;

    std::mutex switching_;
    std::jthread loop_;  // last member, because it uses the others
};

// Asks the relay to forget this computer. Ignores failures, as the relay itself may be gone.
void leave_relay(const Json& pairing);

}  // namespace phone

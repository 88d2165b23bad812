#pragma once

#include <mutex>
#include <thread>

#include "phone/pages.h"
#include "phone/relay/answer.h"
#include "phone/relay/letters.h"

namespace phone {

// The way for phones on other networks: a connection to the relay that lasts as long as the computer is
// awake, and comes back by itself.
class Relay {
  public:
    Relay(const Pages& pages, Answering answering, TakenRequests::IsPaired is_paired)
        : pages_(pages), answering_(std::move(answering)), taken_(std::move(is_paired)) {}
    ~Relay() { stop(); }

    void start(const Json& pairing);  // the row of pairing.h; an earlier connection ends
    void stop();
    Json status();  // {connected, error, running}

  private:
    void run(const Json& pairing, const std::stop_token& stop);
    void talk(const Json& pairing, const std::stop_token& stop);
    void switch_to(bool is_running);
    void note_state(bool is_connected, std::optional<std::string> trouble = std::nullopt);

    const Pages& pages_;
    const Answering answering_;
    TakenRequests taken_;  // the loop's own

    std::mutex mutex_;  // of the next three
    bool is_running_ = false;
    bool is_connected_ = false;
    std::string trouble_;

    std::mutex switching_;
    std::jthread loop_;  // last: it works with what stands above
};

// Asks the relay to forget this computer. It may be gone itself.
void leave_relay(const Json& pairing);

}  // namespace phone

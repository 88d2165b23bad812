#pragma once

#include <mutex>
#include <thread>

#include "phone/pages.h"
#include "phone/relay/relayed_request.h"
#include "phone/relay/request_receiver.h"

namespace phone {

// The connection to the relay, through which phones on other networks reach this computer. It stays open
// while the computer is awake, and reconnects automatically.
class Relay {
  public:
    Relay(const Pages& pages, RequestHandler handler, ReplayGuard::IsPaired is_paired)
        : pages_(pages), handler_(std::move(handler)), replay_guard_(std::move(is_paired)) {}
    ~Relay() { stop(); }

    void start(const Json& pairing);  // takes the row of pairing.h; replaces an earlier connection
    void stop();
    Json status();  // {connected, error, running}

  private:
    void keep_connected(const Json& pairing, const std::stop_token& stop);
    void run_connection(const Json& pairing, const std::stop_token& stop);
    void set_running(bool is_running);
    void set_state(bool is_connected, std::optional<std::string> error = std::nullopt);

    const Pages& pages_;
    const RequestHandler handler_;
    ReplayGuard replay_guard_;  // used by the loop only

    std::mutex mutex_;  // guards the next three members
    bool is_running_ = false;
    bool is_connected_ = false;
    std::string error_;

    std::mutex switch_mutex_;
    std::jthread thread_;  // last member, because it uses the others
};

// Asks the relay to forget this computer. Ignores failures, as the relay itself may be gone.
void unregister_from_relay(const Json& pairing);

}  // namespace phone

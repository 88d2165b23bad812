#pragma once

#include <atomic>
#include <functional>
#include <mutex>
#include <optional>
#include <thread>

#include "phone/relay/relay.h"
#include "phone/router.h"
#include "phone/tailscale.h"

namespace phone {

// Lets the person's phones in: the server, and the switches around it. Its functions fail with the sentence
// that the person reads.
class Access {
  public:
    explicit Access(Computer computer);
    ~Access();

    // As the person left it. May take its time.
    void start_phone_access_at_launch(const std::stop_token& stop);
    void stop_phone_access_server();

    Json status();
    Json enable(const Json& wish);        // {on, port}
    Json revoke(const Json& wish);        // {id}
    Json pair_code(const Json& wish);     // {via, lang}
    Json switch_relay(const Json& wish);  // {on}
    Json reset_relay();

  private:
    // `ends` is what ends_ was when this was wished: whoever switched off since then has the last word.
    void start_phone_access_server(int port, int ends, const std::stop_token& stop = {});
    std::unique_ptr<net::Server> bind(int port, int ends);
    void end_beside(std::unique_ptr<net::Server> server);
    bool is_running();
    bool is_paired(std::string_view authorization);
    std::optional<std::string> open_tailscale_way(int port, const std::stop_token& stop = {});
    void close_tailscale_way();
    void start_relay();
    Json pair_by_relay(const std::string& code, const std::string& more);
    Json pair_by_tailscale(int port, const std::string& code, const std::string& more);

    store::Workspace& workspace_;
    Pages pages_;
    Pairing pairing_;
    Router router_;
    TailscaleWay tailscale_;
    Relay relay_;
    std::atomic<int> ends_ = 0;  // how often it was switched off

    std::mutex starting_;  // taken before the next
    std::mutex mutex_;     // of what follows
    std::unique_ptr<net::Server> server_;
    int port_ = 0;
    std::string trouble_;  // why nobody is let in since the program started, though it is switched on
    std::jthread ending_;  // the earlier servers, which may be in the middle of something
};

}  // namespace phone

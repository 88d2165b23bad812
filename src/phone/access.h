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

// Phone access: the server and its settings. Its functions fail with a message for the user.
class Access {
  public:
    explicit Access(Computer computer);
    ~Access();

    // Restores what the user has switched on. May take a while.
    void start_phone_access_at_launch(const std::stop_token& stop);
    void stop_phone_access_server();

    Json status();
    Json enable(const Json& wish);        // {on, port}
    Json revoke(const Json& wish);        // {id}
    Json pair_code(const Json& wish);     // {via, lang}
    Json switch_relay(const Json& wish);  // {on}
    Json reset_relay();

  private:
    // `ends` is the value of `ends_` when the start was requested. If it has changed since, access was
    // switched off and the start is canceled.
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
    std::atomic<int> ends_ = 0;  // how often access was switched off

    std::mutex starting_;  // lock order: before `mutex_`
    std::mutex mutex_;     // guards the following members
    std::unique_ptr<net::Server> server_;
    int port_ = 0;
    std::string trouble_;  // why the server could not start at launch, otherwise empty
    std::jthread ending_;  // ends earlier servers, which may still be busy
};

}  // namespace phone

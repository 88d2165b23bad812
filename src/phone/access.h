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
    Json enable(const Json& request);        // {on, port}
    Json revoke(const Json& request);        // {id}
    Json pair_code(const Json& request);     // {via, lang}
    Json switch_relay(const Json& request);  // {on}
    Json reset_relay();

  private:
    // `stop_count` is the value of `stop_count_` when the start was requested. If it has changed since,
    // access was switched off and the start is canceled.
    void start_phone_access_server(int port, int stop_count, const std::stop_token& stop = {});
    std::unique_ptr<net::Server> bind(int port, int stop_count);
    void stop_in_background(std::unique_ptr<net::Server> server);
    bool is_running();
    bool is_paired(std::string_view authorization);
    std::optional<std::string> start_tailscale_proxy(int port, const std::stop_token& stop = {});
    void stop_tailscale_proxy();
    void start_relay();
    Json pair_by_relay(const std::string& code, const std::string& link_parameters);
    Json pair_by_tailscale(int port, const std::string& code, const std::string& link_parameters);

    store::Workspace& workspace_;
    Pages pages_;
    Pairing pairing_;
    Router router_;
    TailscaleProxy tailscale_;
    Relay relay_;
    std::atomic<int> stop_count_ = 0;  // how often access was switched off

    std::mutex start_mutex_;  // lock order: before `mutex_`
    std::mutex mutex_;        // guards the following members
    std::unique_ptr<net::Server> server_;
    int port_ = 0;
    std::string start_error_;       // why the server could not start at launch, otherwise empty
    std::jthread shutdown_thread_;  // ends earlier servers, which may still be busy
};

}  // namespace phone

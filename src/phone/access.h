#pragma once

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
    void start_phone_access_server(int port, const std::stop_token& stop = {});
    void end_beside(std::unique_ptr<net::Server> server);
    bool is_running();
    std::optional<std::string> open_tailscale_way(int port);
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
    std::stop_source stop_;

    std::mutex mutex_;  // of what follows
    std::unique_ptr<net::Server> server_;
    int port_ = 0;
    std::jthread ending_;  // the last server, which may be in the middle of something
};

}  // namespace phone

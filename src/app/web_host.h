#pragma once

#include <condition_variable>
#include <deque>
#include <list>
#include <mutex>
#include <string>
#include <string_view>

#include "app/bridge.h"
#include "base/guarded.h"
#include "net/server.h"
#include "platform/desktop.h"

namespace app {

// Events on their way to browsers.
class EventStreams {
  public:
    void emit(std::string_view event, const Json& payload);
    void follow(net::Stream& stream, const std::stop_token& stop);  // until the browser is gone

  private:
    struct Listener {
        std::condition_variable_any arrived;
        std::deque<std::string> events;
    };
    std::mutex mutex_;
    std::list<Listener> listeners_ GUARDED_BY(mutex_);
};

// The pages and the bridge for an ordinary browser on this machine, to develop and test the front end against
// the real program. Only whoever has the printed address gets in.
class WebHost {
  public:
    WebHost(Bridge& bridge, EventStreams& events, platform::Desktop& desktop, int port);

    // Lets one browser in: its token is good for one visit, which leaves a cookie behind.
    const std::string& address() const { return address_; }

  private:
    net::Answer enter(const net::Incoming& request);
    net::Answer page(const net::Incoming& request);
    net::Answer call(const net::Incoming& request);
    net::Answer events(const net::Incoming& request);
    bool is_own_page(const net::Incoming& request) const;
    bool is_known(const net::Incoming& request) const;

    Bridge& bridge_;
    EventStreams& events_;
    platform::Desktop& desktop_;
    const std::string cookie_;
    std::mutex mutex_;
    std::string token_ GUARDED_BY(mutex_);  // empty once it was used
    net::Server server_;
    std::string address_;
};

}  // namespace app

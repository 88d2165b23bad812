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

// Sends events to the connected browsers.
class EventStreams {
  public:
    void emit(std::string_view event, const Json& payload);
    void follow(net::Stream& stream, const std::stop_token& stop);  // returns when the browser disconnects

  private:
    struct Listener {
        std::condition_variable_any arrived;
        std::deque<std::string> events;
    };
    std::mutex mutex_;
    std::list<Listener> listeners_ GUARDED_BY(mutex_);
};

// Serves the pages and the bridge to a normal browser on this computer, to develop and test the front end
// with the real program. Access requires the printed address.
class WebHost {
  public:
    WebHost(Bridge& bridge, EventStreams& events, platform::Desktop& desktop, int port);

    // Admits one browser: the token in the address works once, and sets a cookie.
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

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
    void serve(net::Stream& stream, const std::stop_token& stop);  // returns when the browser disconnects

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
    const std::string& url() const { return url_; }

  private:
    net::ServerResponse redeem_token(const net::ServerRequest& request);
    net::ServerResponse page(const net::ServerRequest& request);
    net::ServerResponse call(const net::ServerRequest& request);
    net::ServerResponse events(const net::ServerRequest& request);
    bool is_from_own_page(const net::ServerRequest& request) const;
    bool is_authenticated(const net::ServerRequest& request) const;

    Bridge& bridge_;
    EventStreams& events_;
    platform::Desktop& desktop_;
    const std::string cookie_;
    std::mutex mutex_;
    std::string token_ GUARDED_BY(mutex_);  // empty once it was used
    net::Server server_;
    std::string url_;
};

}  // namespace app

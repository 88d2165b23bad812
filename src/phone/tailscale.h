#pragma once

#include <mutex>
#include <optional>
#include <string>

#include "base/guarded.h"
#include "platform/child.h"

namespace phone {

// Publishes phone access as https in the user's Tailscale network, because browsers allow the microphone only
// with https. Tailscale would keep forwarding when Tavrel is gone, to whatever program uses the port next. So
// this ends with the object and with the app, even after a crash.
class TailscaleProxy {
  public:
    ~TailscaleProxy() { stop(); }

    // Returns an address such as "https://name.ts.net:8443". nullopt if Tailscale is missing, offers no
    // certificates or refuses.
    std::optional<std::string> publish_tailscale_https(int port, const std::stop_token& stop = {});
    bool stop();  // returns whether it was published

    // Turns off the `tailscale serve` forwarding that a crash of the computer has left on.
    static void stop_leftover_proxy();

    // Whether the Tailscale network had certificates at the last attempt to publish. The user enables them on
    // the website of Tailscale.
    bool has_certificates();

  private:
    bool close() NEEDS_LOCK(mutex_);

    std::mutex mutex_;
    std::optional<platform::Child> process_ GUARDED_BY(mutex_);
    bool has_certificates_ GUARDED_BY(mutex_) = false;
};

}  // namespace phone

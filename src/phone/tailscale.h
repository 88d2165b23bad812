#pragma once

#include <mutex>
#include <optional>
#include <string>

#include "base/guarded.h"
#include "platform/child.h"

namespace phone {

// The way through the person's Tailscale that encrypts, which browsers demand for the microphone. Tailscale
// would keep it when Tavrel is gone, and lead phones to whoever takes the port next: so it ends with this
// object, and with the app, however that ends.
class TailscaleWay {
  public:
    ~TailscaleWay() { end(); }

    // "https://name.ts.net:8443"; nothing where Tailscale is missing, offers no certificates or refuses.
    std::optional<std::string> publish_tailscale_https(int port, const std::stop_token& stop = {});
    bool end();  // whether there was one

    // What a computer that lost its power has left behind.
    static void end_left_one();

    // Whether the person's network had certificates when the way was last asked for; they are switched on at
    // Tailscale's own page.
    bool has_certificates();

  private:
    bool close() NEEDS_LOCK(mutex_);

    std::mutex mutex_;
    std::optional<platform::Child> way_ GUARDED_BY(mutex_);
    bool has_certificates_ GUARDED_BY(mutex_) = false;
};

}  // namespace phone

#pragma once

#include <string>
#include <webkit2/webkit2.h>

namespace window {

// Hands events to the page: the first at once, those that come within a frame after it together.
class Events {
  public:
    ~Events();
    void add(std::string detail);     // JSON text {"event":…,"payload":…}
    void start(WebKitWebView* view);  // the page listens; what came before goes over now
    void wait();                      // the page is gone or loading: keep what comes

  private:
    void send();

    WebKitWebView* view_ = nullptr;
    std::string batch_;
    guint pause_ = 0;
};

}  // namespace window

#pragma once

#include <string>
#include <webkit2/webkit2.h>

namespace window {

// Sends events to the page: the first at once, those of the next frame together.
class Events {
  public:
    ~Events();
    void add(std::string detail);     // JSON text {"event":…,"payload":…}
    void start(WebKitWebView* view);  // the page is ready: sends what has been kept
    void wait();                      // the page is gone or loading: keeps events

  private:
    void send();

    WebKitWebView* view_ = nullptr;
    std::string batch_;
    guint pause_ = 0;
};

}  // namespace window

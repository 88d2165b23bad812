#pragma once

#include <string>
#include <webkit2/webkit2.h>

namespace window {

// Sends events to the page: the first at once, those of the next frame together.
class EventBatcher {
  public:
    ~EventBatcher();
    void add(std::string detail);      // JSON text {"event":…,"payload":…}
    void resume(WebKitWebView* view);  // the page is ready: sends what has been kept
    void pause();                      // the page is gone or loading: keeps events

  private:
    void send();

    WebKitWebView* view_ = nullptr;
    std::string batch_;
    guint frame_timer_ = 0;
};

}  // namespace window

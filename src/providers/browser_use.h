#pragma once

#include "providers/run.h"

namespace providers {

// Tool server through which an agent uses the browser that it shares with the user.
inline constexpr const char* browser_server = "tavrel_browser";

// Counts a run's browser steps. The first one opens the browser pane for the user.
class BrowserUse {
  public:
    explicit BrowserUse(const Run& run) : run_(run) {}
    int add(const std::vector<Json>& activity);  // returns the number so far

  private:
    void open_browser_pane() const;

    const Run& run_;
    int steps_ = 0;
};

}  // namespace providers

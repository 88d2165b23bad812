#pragma once

#include "providers/run.h"

namespace providers {

// The tool server by which an agent works in the browser that it shares with the person.
inline constexpr const char* browser_server = "tavrel_browser";

// Follows it through one run, so that the person sees the browser from the first step on.
class BrowserUse {
  public:
    explicit BrowserUse(const Run& run) : run_(run) {}
    int add(const std::vector<Json>& activity);  // gives the number so far

  private:
    void begin() const;

    const Run& run_;
    int steps_ = 0;
};

}  // namespace providers

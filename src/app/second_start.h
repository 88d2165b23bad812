#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <thread>

#include "base/files.h"

namespace app {

// The desktop's permission for this start to take the focus; empty when nobody started it there.
std::string startup_token();

// Asks the app that already works with this profile to show its window. True only when it says that it does.
bool show_running_app(const std::filesystem::path& folder);

// Hears such requests for as long as it lives. Only for the holder of the profile's lock.
class SecondStarts {
  public:
    // `show` says whether the window could still be shown. It gets what the desktop gave the second start as
    // its permission to take the focus; nothing where there is none.
    using Show = std::function<bool(const std::string& token)>;
    SecondStarts(const std::filesystem::path& folder, Show show);
    ~SecondStarts();
    SecondStarts(const SecondStarts&) = delete;

  private:
    void serve();

    base::Descriptor socket_;
    Show show_;
    std::jthread thread_;
};

}  // namespace app

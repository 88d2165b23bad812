#pragma once

#include "platform/desktop.h"

namespace bench {

class NoDesktop : public platform::Desktop {
  public:
    bool open(const std::string&) override { return false; }
    bool reveal(const std::filesystem::path&) override { return false; }
    void notify(const std::string&, const std::string&) override {}
    std::vector<std::filesystem::path> choose(const platform::FileDialog&) override { return {}; }
};

}  // namespace bench

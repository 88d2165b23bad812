#pragma once

#include <cstdlib>
#include <filesystem>
#include <gtest/gtest.h>
#include <map>
#include <unistd.h>

#include "base/files.h"
#include "base/ids.h"
#include "platform/folders.h"

// A separate home and search path for the time of a test.
class Home : public testing::Test {
  protected:
    Home() {
        std::filesystem::create_directories(home_ / "bin");
        set("HOME", home_.string());
        set("PATH", (home_ / "bin").string());
        for (const char* name : {"XDG_DATA_HOME", "CLAUDE_CONFIG_DIR", "CODEX_HOME"})
            set(name, "");
    }
    ~Home() override {
        for (const auto& [name, value] : before_) {
            value ? ::setenv(name.c_str(), value->c_str(), 1) : ::unsetenv(name.c_str());
        }
        std::filesystem::remove_all(home_);
    }
    void set(const std::string& name, const std::string& value) {
        before_.try_emplace(name, platform::environment(name.c_str()));
        value.empty() ? ::unsetenv(name.c_str()) : ::setenv(name.c_str(), value.c_str(), 1);
    }
    // Creates the file home/NAME and its parent folders.
    std::filesystem::path put(const std::filesystem::path& name, int mode = 0700,
                              const std::string& text = "") {
        std::filesystem::create_directories((home_ / name).parent_path());
        base::write_file(home_ / name, text, mode);
        return home_ / name;
    }
    std::filesystem::path link(const std::filesystem::path& name, const std::filesystem::path& target) {
        std::filesystem::create_directories((home_ / name).parent_path());
        std::filesystem::create_symlink(home_ / target, home_ / name);
        return home_ / name;
    }

    const std::filesystem::path home_ =
        std::filesystem::path{testing::TempDir()} / ("home-" + base::new_uuid());

  private:
    std::map<std::string, std::optional<std::string>> before_;
};

#pragma once

#include <filesystem>
#include <optional>
#include <stop_token>
#include <string>

namespace support {

// An installation that updates itself, in a folder of its own. `versions/NUMBER` contains each version, the
// symlink `current` leads to the one in use, and the file `updates-itself` marks the folder.
class Installation {
  public:
    // Returns nullopt for a program that was built here or installed as a system package, and if the user has
    // no write access.
    static std::optional<Installation> of(const std::filesystem::path& program);

    // Unpacks the archive beside the version in use, checks that it starts on this system, and makes it the
    // current one. The previous version is kept in case the new one doesn't show its page.
    void install(int package, const std::string& version, const std::stop_token& stop = {}) const;

    // Call it when the app starts. Returns the program to run instead of this one: the previous version, if
    // the first start of this one never showed its page.
    std::optional<std::filesystem::path> apply_fallback() const;
    void confirm_start() const;

    std::filesystem::path current_program() const;

  private:
    Installation(std::filesystem::path folder, std::string version)
        : folder_(std::move(folder)), version_(std::move(version)) {}
    void make_current(const std::string& version) const;
    void remove_other_versions(const std::string& excluded) const;

    std::filesystem::path folder_;
    std::string version_;  // the running one
};

// Returns the program for a restart of the app. After an update, that is the new version.
std::filesystem::path program_to_restart();

// Returns the previous version if the first start of this one never showed its page.
std::optional<std::filesystem::path> fallback_version();

}  // namespace support

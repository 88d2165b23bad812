#pragma once

#include <filesystem>
#include <optional>
#include <stop_token>
#include <string>

namespace support {

// A program that brings itself up to date lies in a folder of its own: `versions/NUMBER` holds each version
// whole, the link `current` leads to the one in use, and the file `updates-itself` says that it is such a
// folder.
class Installation {
  public:
    // Nothing for a program that was built here or came with the system's packages, or where the person can't
    // write.
    static std::optional<Installation> of(const std::filesystem::path& program);

    // Unpacks the archive beside the version in use, sees whether it starts here, and makes it the current
    // one. The version in use stays until the new one has shown its page.
    void install(int package, const std::string& version, const std::stop_token& stop = {}) const;

    // For the start of the app. Gives the program to run in place of this one: the earlier version, when the
    // first start of this one never came as far as its page.
    std::optional<std::filesystem::path> settle_start() const;
    void note_page_is_there() const;

    std::filesystem::path current_program() const;

  private:
    Installation(std::filesystem::path folder, std::string version)
        : folder_(std::move(folder)), version_(std::move(version)) {}
    void make_current(const std::string& version) const;
    void remove_other_versions(const std::string& kept) const;

    std::filesystem::path folder_;
    std::string version_;  // that runs
};

// What starts when the app starts anew: after an update its new version.
std::filesystem::path program_to_start();

// The earlier version, when this one's first start never came as far as its page.
std::optional<std::filesystem::path> version_that_starts();

}  // namespace support

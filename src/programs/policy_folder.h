#pragma once

#include <filesystem>
#include <optional>

#include "platform/file_lock.h"

namespace programs {

// A disposable folder with a policy, which several processes may use at once. While this object lives the
// folder stays; whoever is done last removes it, with what its programs left in the work folder.
class PolicyFolder {
  public:
    // A new one below `parent`, which is named "work-programs" or "media-policies".
    static PolicyFolder create(const std::filesystem::path& parent);

    // Fails for a folder that is none, or that is being removed.
    explicit PolicyFolder(const std::filesystem::path& folder);

    ~PolicyFolder();
    PolicyFolder(PolicyFolder&&) = default;
    PolicyFolder& operator=(PolicyFolder&&) = delete;

    const std::filesystem::path& path() const { return path_; }

  private:
    std::filesystem::path path_;
    std::optional<platform::FileLock> use_;
};

// At a start: removes those whose users were all killed, with what their programs left in work folders.
void retire_left(const std::filesystem::path& profile);

// The path without any link; fails with "The program or work folder is unavailable".
std::filesystem::path real_path(const std::filesystem::path& path);

}  // namespace programs

#pragma once

#include <filesystem>
#include <optional>

#include "platform/file_lock.h"

namespace programs {

// A disposable folder with a policy, which several processes may use at the same time. It exists as long as
// one of them has such an object. The last one removes it, with what its programs have left in the work
// folder.
class PolicyFolder {
  public:
    // Creates a policy folder below `parent`, which is named "work-programs" or "media-policies".
    static PolicyFolder create(const std::filesystem::path& parent);

    // Fails if this is no policy folder, or if it is being removed.
    explicit PolicyFolder(const std::filesystem::path& folder);

    ~PolicyFolder();
    PolicyFolder(PolicyFolder&&) = default;
    PolicyFolder& operator=(PolicyFolder&&) = delete;

    const std::filesystem::path& path() const { return path_; }

  private:
    std::filesystem::path path_;
    std::optional<platform::FileLock> usage_lock_;
};

// Called when the app starts. Removes the policy folders whose processes were all killed, with what their
// programs have left in work folders.
void remove_stale_policy_folders(const std::filesystem::path& profile);

// Resolves all symlinks. Fails with "The program or work folder is unavailable".
std::filesystem::path real_path(const std::filesystem::path& path);

}  // namespace programs

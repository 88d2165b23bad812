#pragma once

#include <filesystem>
#include <string_view>

#include "programs/policy.h"

namespace programs {

// Folder in the work folder that contains the temporary folders of all runs.
inline constexpr const char* temporary_folders = ".tavrel-program-tmp";

// Temporary files of one program run: a folder in the work folder, which the program sees as /tmp. It is
// registered in the policy folder, so that it is removed even after a crash.
class TemporaryFolder {
  public:
    explicit TemporaryFolder(const Policy& policy);
    ~TemporaryFolder();
    TemporaryFolder(const TemporaryFolder&) = delete;

    const std::filesystem::path& path() const { return path_; }

  private:
    void remove() const;

    std::filesystem::path path_;
    std::filesystem::path registration_;
};

// Removes the temporary folders that runs with this policy folder have left. Returns false if one can't be
// removed.
bool remove_temporary_folders(const std::filesystem::path& policy_folder);

// Removes what a program may have written, even if the program made that difficult.
void force_remove(const std::filesystem::path& folder);

bool is_uuid(std::string_view name);

}  // namespace programs

#pragma once

#include <filesystem>
#include <string_view>

#include "programs/policy.h"

namespace programs {

// Where they lie in a work folder.
inline constexpr const char* temporary_folders = ".tavrel-program-tmp";

// Where one run of a program keeps its temporary files: a folder of its own inside the work folder, which the
// program finds as /tmp. The policy folder knows of it, so that it also goes after a crash.
class TemporaryFolder {
  public:
    explicit TemporaryFolder(const Policy& policy);
    ~TemporaryFolder();
    TemporaryFolder(const TemporaryFolder&) = delete;

    const std::filesystem::path& path() const { return path_; }

  private:
    void clear_away() const;

    std::filesystem::path path_;
    std::filesystem::path registration_;
};

// Removes those that runs under this policy folder have left. False when one could not be removed.
bool remove_temporary_folders(const std::filesystem::path& policy_folder);

// Removes what a program may have written, also when it made that hard.
void remove_from_program(const std::filesystem::path& folder);

bool is_uuid(std::string_view name);

}  // namespace programs

#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "platform/confined.h"
#include "programs/folder_cleanup.h"
#include "programs/folder_scan.h"

namespace programs {

// Gives a confined program private copies of the files that other programs run automatically, so that nothing
// it writes there ever reaches the folder.
class AutorunCopies {
  public:
    // `copies` is an empty folder for this run only.
    AutorunCopies(const std::filesystem::path& root, const FolderScan& found,
                  const std::filesystem::path& copies);

    const std::vector<platform::Mount>& mounts() const { return mounts_; }

    // Returns the state that mounts can't protect.
    InitialState initial_state() const { return {mount_points_, links_, known_repositories_}; }

    // Returns what the run has changed in its copies, as sorted paths relative to the root.
    std::vector<std::string> changed() const;

  private:
    struct Copy {
        std::string name;
        std::filesystem::path original;
        std::filesystem::path copy;
    };
    void protect_repository();
    void protect(const std::filesystem::path& name);
    void mount_copy(const std::string& name, const std::filesystem::path& original);
    void copy_folder(const std::filesystem::path& original, const std::filesystem::path& copy);

    std::filesystem::path root_;
    std::filesystem::path copies_;
    std::size_t entries_ = 0;  // copied so far
    std::vector<platform::Mount> mounts_;
    std::vector<Copy> mounted_copies_;
    std::vector<Link> links_;
    std::vector<std::string> mount_points_;
    std::set<Identity> known_repositories_;
};

}  // namespace programs

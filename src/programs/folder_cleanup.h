#pragma once

#include <filesystem>
#include <set>
#include <string>
#include <vector>

#include "programs/folder_scan.h"

namespace programs {

struct Link {
    std::string name;
    std::string target;
};

// State of a work folder before a program runs in it, as far as mounts can't protect it.
struct InitialState {
    std::vector<std::string> mount_points;  // missing paths that are mounted over, innermost first
    std::vector<Link> links;
    std::set<Identity> repositories;
};

// Whether this is an empty file or folder that only serves as a mount point. The user's own must
// not be removed.
bool is_mount_point(const std::filesystem::path& path);
bool is_file_mount_point(const std::filesystem::path& path);  // false: for a folder

// Changes that a program makes but that must not remain. Recorded in the policy folder before the program
// starts, so that they are undone even if the process that started it is killed.
class FolderCleanup {
  public:
    FolderCleanup(const std::filesystem::path& policy_folder, int root, InitialState initial);
    ~FolderCleanup();
    FolderCleanup(const FolderCleanup&) = delete;

    // Restores symlinks and disables files that would run automatically. Returns their paths. Nothing is
    // deleted, only renamed, since it may belong to the user.
    std::vector<std::string> run();

  private:
    const std::filesystem::path journal_;
    const int root_;
    const InitialState initial_;
    bool was_run_ = false;
};

// Removes the traces of interrupted programs. Returns false if something couldn't be undone.
bool finish_interrupted_cleanups(const std::filesystem::path& policy_folder);

// Call when all programs of a policy folder have ended. Returns the paths that were disabled in their work
// folder. The user has to be told, since they may have created these files themselves.
std::vector<std::string> list_disabled_files(const std::filesystem::path& policy_folder);

}  // namespace programs

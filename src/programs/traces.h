#pragma once

#include <filesystem>
#include <set>
#include <string>
#include <vector>

#include "programs/look.h"

namespace programs {

struct Link {
    std::string name;
    std::string target;
};

// State of a work folder before a program runs in it, as far as covers can't protect it.
struct Before {
    std::vector<std::string> missing;  // paths where covers need a stand-in, innermost first
    std::vector<Link> links;
    std::set<Identity> repositories;
};

// Whether this is an empty file or folder that only serves as a mount point for a cover. The user's own must
// not be removed.
bool is_stand_in(const std::filesystem::path& path);
bool stands_for_file(const std::filesystem::path& path);  // false: for a folder

// Changes that a program makes but that must not remain. Noted in the policy folder before the program
// starts, so that they are undone even if the process that started it is killed.
class Traces {
  public:
    Traces(const std::filesystem::path& policy_folder, int root, Before before);
    ~Traces();
    Traces(const Traces&) = delete;

    // Restores symlinks and disables files that would run automatically. Returns their paths. Nothing is
    // deleted, only renamed, since it may belong to the user.
    std::vector<std::string> remove();

  private:
    const std::filesystem::path note_;
    const int root_;
    const Before before_;
    bool was_tried_ = false;
};

// Removes the traces of interrupted programs. Returns false if something couldn't be undone.
bool remove_traces(const std::filesystem::path& policy_folder);

// Call when all programs of a policy folder have ended. Returns the paths that were disabled in their work
// folder. The user has to be told, since they may have created these files themselves.
std::vector<std::string> list_switched_off(const std::filesystem::path& policy_folder);

}  // namespace programs

#pragma once

#include <compare>
#include <functional>
#include <set>
#include <string>
#include <sys/stat.h>
#include <vector>

namespace programs {

// It stays when a file is renamed, and differs when another takes its place.
struct Identity {
    dev_t device = 0;
    ino_t number = 0;
    auto operator<=>(const Identity&) const = default;
};
Identity identity_of(const struct stat& status);

// What in a work folder leads out of it, or makes git run commands. Paths are below the folder.
struct Found {
    std::vector<std::string> sockets;
    std::vector<std::string> shared;  // files with a second name, which may lie outside
    // What git would follow, but the folder's own: folders, files that name one, and links to one.
    std::vector<std::string> repositories;
    std::vector<std::string> links;
    std::set<Identity> known;  // all of these
};

// Goes through the open folder without following links, but not into its own .git.
Found look_through(int folder);

// A repository below the work folder, while it is open and may be written to.
struct Repository {
    int folder = -1;
    std::string path;      // of the folder, with a slash at its end
    bool is_link = false;  // the folder's entry ".git" leads to one elsewhere
};
using MeetRepository = std::function<void(const Repository&)>;

// Goes to those that are none of the known.
void find_new(int folder, const std::set<Identity>& known, const MeetRepository& meet);

}  // namespace programs

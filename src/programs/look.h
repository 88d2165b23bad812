#pragma once

#include <string>
#include <vector>

namespace programs {

// What in a work folder leads out of it, or makes git run commands. Paths are below the folder.
struct Found {
    std::vector<std::string> sockets;
    std::vector<std::string> shared;  // files with a second name, which may lie outside
    std::vector<std::string>
        repositories;  // folders with settings that git would follow, but the folder's own
};

// Goes through the open folder without following links, but not into its own .git.
Found look_through(int folder);

// The repositories alone, also those inside others. Several times as fast.
std::vector<std::string> find_repositories(int folder);

}  // namespace programs

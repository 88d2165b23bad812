#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "base/files.h"
#include "platform/child.h"

namespace platform {

// A mount that hides what is at a path from a confined program.
struct Cover {
    enum Kind { read_only, writable, nothing };  // `nothing`: an empty read-only folder
    std::filesystem::path at;
    Kind kind = read_only;
    std::filesystem::path shown;  // what the program finds at `at`; unused for `nothing`
};

// Everything that a confined program can access, apart from the system's programs and settings.
struct Confinement {
    std::filesystem::path runner;  // bubblewrap
    std::filesystem::path folder;  // working folder, the only one of the user's that it can change
    int opened_folder = -1;        // descriptor of `folder`, opened without following symlinks, then checked
    int temporary = -1;            // descriptor of the folder that becomes its /tmp
    std::filesystem::path home;    // private home folder
    std::filesystem::path names;   // folder with hosts, passwd and group for its /etc, see write_names()
    std::vector<std::filesystem::path> readable;
    std::vector<Cover> covers;  // mounted in this order
};

// A program and the descriptors that have to stay open until it has started.
struct ConfinedProgram {
    Program program;
    std::vector<base::Descriptor> held;
};

// Returns a program that runs `program` in bubblewrap: without network access, other processes and any files
// of the user but those in `confinement`. The environment must not contain personal data: bubblewrap gets it
// too, and the program can read it there.
ConfinedProgram confine(const Program& program, const Confinement& confinement);

// Writes minimal hosts, passwd and group files. Without them, programs fail or hang when they look up
// "localhost" or their own user.
void write_names(const std::filesystem::path& folder);

// Returns why this system can't confine programs: "missing" (no bubblewrap), "apparmor" or "namespaces" (user
// namespaces are restricted or off). Empty if no obstacle is known.
std::string obstacle_to_confinement();

}  // namespace platform

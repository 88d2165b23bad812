#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "base/files.h"
#include "platform/child.h"

namespace platform {

// A mount that hides what is at a path from a confined program.
struct Mount {
    enum Kind { read_only, writable, empty };  // `empty`: an empty read-only folder
    std::filesystem::path at;
    Kind kind = read_only;
    std::filesystem::path source;  // what the program finds at `at`; unused for `empty`
};

// Everything that a confined program can access, apart from the system's programs and settings.
struct Confinement {
    std::filesystem::path bubblewrap;
    std::filesystem::path folder;   // working folder, the only one of the user's that it can change
    int folder_descriptor = -1;     // descriptor of `folder`, opened without following symlinks, then checked
    int temporary_descriptor = -1;  // descriptor of the folder that becomes its /tmp
    std::filesystem::path home;     // private home folder
    std::filesystem::path etc_files;  // folder with the files from write_etc_files()
    std::vector<std::filesystem::path> readable;
    std::vector<Mount> mounts;  // mounted in this order
};

// A program and the descriptors that have to stay open until it has started.
struct ConfinedProgram {
    Program program;
    std::vector<base::Descriptor> open_descriptors;
};

// Returns a program that runs `program` in bubblewrap: without network access, other processes and any files
// of the user but those in `confinement`. The environment must not contain personal data: bubblewrap gets it
// too, and the program can read it there.
ConfinedProgram confine(const Program& program, const Confinement& confinement);

// Writes minimal hosts, passwd and group files. Without them, programs fail or hang when they look up
// "localhost" or their own user.
void write_etc_files(const std::filesystem::path& folder);

// Returns why this system can't confine programs: "missing" (no bubblewrap), "apparmor" or "namespaces" (user
// namespaces are restricted or off). Empty if no obstacle is known.
std::string confinement_problem();

}  // namespace platform

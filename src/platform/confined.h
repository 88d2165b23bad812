#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "base/files.h"
#include "platform/child.h"

namespace platform {

// What a confined program finds at a place in its folder instead of what lies there.
struct Cover {
    enum Kind { read_only, writable, nothing };  // `nothing`: an empty folder that stays so
    std::filesystem::path at;
    Kind kind = read_only;
    std::filesystem::path shown;  // what is there; unused for `nothing`
};

// All that a confined program can reach, beside the system's own programs.
struct Confinement {
    std::filesystem::path runner;  // bubblewrap
    std::filesystem::path folder;  // where it works, and the one place that it changes
    int opened_folder = -1;        // the same, opened without following links and then checked
    int temporary = -1;            // an open folder, its /tmp
    std::filesystem::path home;    // private to it
    std::filesystem::path names;   // a folder with hosts, passwd and group for its /etc; see write_names()
    std::vector<std::filesystem::path> readable;
    std::vector<Cover> covers;  // in their order
};

// A program and the descriptors that have to stay open until it has started.
struct ConfinedProgram {
    Program program;
    std::vector<base::Descriptor> held;
};

// The same program with no network, no other process and none of the person's files but those named. Its
// environment is also the runner's, which it can read: it must hold nothing of the person.
ConfinedProgram confine(const Program& program, const Confinement& confinement);

// Without them a program that asks for "localhost" or for its own user fails or hangs.
void write_names(const std::filesystem::path& folder);

// What this system lacks or has switched off for confined programs, in a word that a page can explain:
// "missing", "apparmor", "namespaces"; empty when nothing is known to be in the way.
std::string obstacle_to_confinement();

}  // namespace platform

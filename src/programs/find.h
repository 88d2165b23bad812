#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "platform/child.h"
#include "programs/policy.h"

namespace programs {

// Returns the installed program for a name from read_names(). Fails with a message that tells what is
// missing.
Approved find_approved(const std::string& name);

// Resources that programs need in addition to the system's own: readable folders, and environment variables
// that refer to them.
struct Needs {
    std::vector<std::filesystem::path> readable;
    std::vector<std::filesystem::path> search_path;
    platform::Environment variables;
};
Needs needs_of(const Policy& policy);

// Fails if a program is in a place where read access to its folder would expose too much.
void check_places(const Policy& policy);

}  // namespace programs

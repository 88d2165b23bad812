#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "platform/child.h"
#include "programs/policy.h"

namespace programs {

// Returns the installed program for a name from parse_program_names(). Fails with a message that tells what
// is missing.
ApprovedProgram find_approved(const std::string& name);

// Resources that programs need in addition to the system's own: readable folders, and environment variables
// that refer to them.
struct Dependencies {
    std::vector<std::filesystem::path> readable;
    std::vector<std::filesystem::path> search_path;
    platform::Environment variables;
};
Dependencies find_dependencies(const Policy& policy);

// Fails if a program is in a place where read access to its folder would expose too much.
void check_program_locations(const Policy& policy);

}  // namespace programs

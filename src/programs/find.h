#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "platform/child.h"
#include "programs/policy.h"

namespace programs {

// The installed program of that name, as read_names() gives it. Fails with the sentence that says what is
// missing.
Approved find_approved(const std::string& name);

// What programs need beside the system's own: folders to read, and variables that name them.
struct Needs {
    std::vector<std::filesystem::path> readable;
    std::vector<std::filesystem::path> search_path;
    platform::Environment variables;
};
Needs needs_of(const Policy& policy);

// Fails when a program lies where letting it read its own folder would open too much.
void check_places(const Policy& policy);

}  // namespace programs

#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "base/json.h"

// Validates values from the user or GitHub before the official program gets them. Failures are messages that
// tell the user what to do.
namespace connections {

// Returns the path of the official program `gh`: the chosen one, or the first on the search path.
std::filesystem::path resolve_github_cli_executable(std::string_view chosen);

// Returns a name such as "Owner/Site" in lower case.
std::string normalize_repository_name(std::string_view name);

std::string check_git_object_id(const Json& value);

// Accepts only documents and source files, and none that may contain secrets.
void check_repository_file_path(std::string_view path);

}  // namespace connections

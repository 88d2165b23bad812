#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "base/json.h"

// What a person or a service has named is checked before the official program gets it. Each fails with what
// the person can do.
namespace connections {

// The official program `gh`: the chosen one, or the first on the search path.
std::filesystem::path resolve_github_cli_executable(std::string_view chosen);

// "Owner/Site" in lower case.
std::string normalize_repository_name(std::string_view name);

std::string check_git_object_id(const Json& value);

// Documents and sources only, nothing that may hold secrets.
void check_repository_file_path(std::string_view path);

}  // namespace connections

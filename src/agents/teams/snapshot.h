#pragma once

#include <filesystem>
#include <string>

#include "store/connection.h"

namespace teams {

// Returns a team's objective and everything that it may see and use. The user confirms it before the start,
// and it never changes afterwards. Fails with a message if the request is invalid.
Json build_snapshot(store::Connection& db, const Json& request, const std::filesystem::path& profile);

// Returns the last part of a path in the notation of any operating system, "file" if there is none.
std::string display_file_name(std::string_view path);

}  // namespace teams

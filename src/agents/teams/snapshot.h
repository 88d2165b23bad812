#pragma once

#include <filesystem>
#include <string>

#include "store/connection.h"

namespace teams {

// What a team is to do and all that it may see and use: the person confirms it before the start, and it never
// changes afterwards. Fails with the sentence that says what is wrong with the request.
Json build_snapshot(store::Connection& db, const Json& request, const std::filesystem::path& profile);

// The last part of a path of any system; "file" when it names none.
std::string shown_file_name(std::string_view path);

}  // namespace teams

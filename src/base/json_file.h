#pragma once

#include <filesystem>

#include "base/json.h"

namespace base {

// Reads a JSON file of another program, such as its settings, which may contain comments and have at most 16
// MiB. Returns null if it is missing or invalid; the other program can't use it then either.
Json read_json_file(const std::filesystem::path& file);

}  // namespace base

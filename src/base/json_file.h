#pragma once

#include <filesystem>

#include "base/json.h"

namespace base {

// What another program keeps in a file of at most 16 MiB, such as its settings, also with comments. Null when
// there is none, or none that can be read: then the other program has no use for it either.
Json read_json_file(const std::filesystem::path& file);

}  // namespace base

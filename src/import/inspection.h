#pragma once

#include <string>
#include <vector>

#include "base/json.h"

namespace imports {

// Describes each file that the user has chosen, by its name, its size, the list of archive members and the
// beginning of its conversations.
Json inspect_files(const std::vector<std::string>& paths);

}  // namespace imports

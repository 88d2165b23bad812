#pragma once

#include <string>
#include <vector>

#include "base/json.h"

namespace imports {

// What is in the files that a person has chosen, one description for each: by their names and sizes and by
// what archives list. Nothing is unpacked.
Json inspect_files(const std::vector<std::string>& paths);

}  // namespace imports

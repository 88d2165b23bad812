#pragma once

#include <string>
#include <vector>

#include "base/json.h"

namespace runs {

// The programs that an agent with work rights may start, by their plain names. Shells and network tools are
// refused.
std::vector<std::string> read_work_programs(const Json& names);

}  // namespace runs

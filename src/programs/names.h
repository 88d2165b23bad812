#pragma once

#include <string>
#include <vector>

#include "base/json.h"

namespace programs {

// The programs that an agent with work rights may start, by their plain names. Shells and network tools are
// refused.
std::vector<std::string> read_names(const Json& names);

}  // namespace programs

#pragma once

#include <string>
#include <vector>

#include "base/json.h"

namespace programs {

// Returns the plain names of the programs that an agent with work rights may start. Fails for shells and
// network tools.
std::vector<std::string> parse_program_names(const Json& names);

}  // namespace programs

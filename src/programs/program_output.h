#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace programs {

// Returns what a program printed, if `answer` comes from the tool server for folder programs. Agent programs
// may add their own text around it.
std::optional<std::string> find_program_output(std::string_view answer);

}  // namespace programs

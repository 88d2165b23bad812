#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace programs {

// What a program printed, when this is what the tool server of folder programs answered. Agent programs put
// words of their own around it.
std::optional<std::string> printed_in(std::string_view answer);

}  // namespace programs

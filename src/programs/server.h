#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

namespace programs {

// The tool server through which an agent runs the approved programs of a policy file.
void serve(const std::filesystem::path& policy);

// What a program printed, when this is what that server answered. Agent programs put words of their own
// around it.
std::optional<std::string> printed_in(std::string_view answer);

}  // namespace programs

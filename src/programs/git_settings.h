#pragma once

#include <string_view>

namespace programs {

// Whether git's settings are what a new or cloned repository has, and name no program and no further file.
bool are_harmless_settings(std::string_view text);

}  // namespace programs

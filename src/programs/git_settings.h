#pragma once

#include <string_view>

namespace programs {

// Whether the git settings are limited to those of a new or cloned repository, and name no program and no
// further file.
bool are_harmless_settings(std::string_view text);

}  // namespace programs

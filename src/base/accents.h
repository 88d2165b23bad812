#pragma once

#include <string>
#include <string_view>

namespace base {

// Macs write "ř" as "r" and an accent of its own. Fonts, people and agents know the one letter.
std::string join_accents(std::string_view text);

}  // namespace base

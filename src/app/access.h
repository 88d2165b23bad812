#pragma once

#include <string_view>

namespace app {

inline constexpr std::string_view main_window = "main";

// Whether a page of this origin, in this window, may call the command. Checked before the arguments are
// parsed.
bool is_allowed(std::string_view origin, std::string_view window, std::string_view command);

}  // namespace app

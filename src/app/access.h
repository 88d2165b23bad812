#pragma once

#include <string_view>

namespace app {

inline constexpr std::string_view main_window = "main";

// Whether a page of that origin in that window may call the command. Asked before anything else looks at a
// call.
bool is_allowed(std::string_view origin, std::string_view window, std::string_view command);

}  // namespace app

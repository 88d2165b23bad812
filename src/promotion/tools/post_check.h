#pragma once

#include <string_view>

#include "base/json.h"

namespace media_tools {

// How a post's text fits the limits and habits of one network: what breaks a limit, and what could be better.
Json check_text(std::string_view network, std::string_view text);

}  // namespace media_tools

#pragma once

#include <string_view>

#include "base/json.h"

namespace media_tools {

// Returns how a post's text fits a network: exceeded limits as `problems`, improvements as `advice`.
Json check_text(std::string_view network, std::string_view text);

}  // namespace media_tools

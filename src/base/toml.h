#pragma once

#include <optional>
#include <string_view>

#include "base/json.h"

namespace base {

// Parses a TOML document. Dates become strings. Returns nullopt if it is invalid, or nested more deeply than
// max_json_depth. toml++ 3.3, the version in Debian 12, would crash at an incomplete line such as "[".
std::optional<Json> parse_toml(std::string_view text);

}  // namespace base

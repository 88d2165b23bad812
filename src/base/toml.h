#pragma once

#include <optional>
#include <string_view>

#include "base/json.h"

namespace base {

// A TOML document as JSON; dates are the texts that stand there. Nothing when it is none, or deeper than JSON
// may be. toml++ 3.3, which Debian 12 has, would end the program at an unfinished line such as "[".
std::optional<Json> read_toml(std::string_view text);

}  // namespace base

#pragma once

#include <optional>
#include <string_view>

#include "base/json.h"

namespace base {

// A TOML document as JSON; dates are the texts that stand there. Nothing when it is none, or deeper than JSON
// may be.
std::optional<Json> read_toml(std::string_view text);

}  // namespace base

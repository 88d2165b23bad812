#pragma once

#include <optional>
#include <string>

#include "base/json.h"

namespace store {

// The first line of the first message that the user wrote; what programs put into their mouth begins with
// "<" or "[". Messages are in order of their position.
std::optional<std::string> title_from_messages(const std::vector<Json>& messages);

}  // namespace store

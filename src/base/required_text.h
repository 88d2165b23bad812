#pragma once

#include <string>
#include <string_view>

#include "base/json.h"

namespace base {

// Returns a required string member. Fails with the message `missing`.
std::string required_text(const Json& object, std::string_view key, const char* missing);

}  // namespace base

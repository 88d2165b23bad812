#pragma once

#include <string>
#include <string_view>

#include "base/json.h"

namespace base {

// A text that the object has to hold; fails with `missing`.
std::string needed_text(const Json& object, std::string_view key, const char* missing);

}  // namespace base

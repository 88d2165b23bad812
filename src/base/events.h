#pragma once

#include <functional>
#include <string_view>

#include "base/json.h"

namespace base {

// Tells the front end that something happened, for example "quarn:task-progress". Callable from any thread.
using Events = std::function<void(std::string_view name, const Json& payload)>;

}  // namespace base

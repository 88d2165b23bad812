#pragma once

#include <functional>
#include <string_view>

#include "base/json.h"

namespace base {

// Sends an event to the front end, such as "quarn:task-progress". Callable from any thread.
using Events = std::function<void(std::string_view name, const Json& payload)>;

}  // namespace base

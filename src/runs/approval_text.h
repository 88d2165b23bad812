#pragma once

#include <string>

#include "base/json.h"

namespace runs {

// Returns the text that describes to the user what they approve.
std::string approval_text(const Json& task);

}  // namespace runs

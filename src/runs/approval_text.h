#pragma once

#include <string>

#include "base/json.h"

namespace runs {

// The sentence that the person approves.
std::string approval_text(const Json& task);

}  // namespace runs

#pragma once

#include "base/json.h"

namespace providers {

// Lays one settings document over another, object by object. The lists named "customOverrides" add up.
void merge_settings(Json& target, const Json& patch);

}  // namespace providers

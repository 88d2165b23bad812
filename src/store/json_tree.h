#pragma once

#include <optional>
#include <simdjson.h>
#include <string>

#include "base/json.h"

namespace store {

// A text that simdjson has read, as a tree: several times faster than to parse it into one.
Json tree_of(simdjson::dom::element value);

// The whole text; nothing when it is no valid JSON. For long texts whose depth is known to be bounded.
std::optional<Json> read_tree(std::string text);

}  // namespace store

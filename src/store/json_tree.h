#pragma once

#include <optional>
#include <simdjson.h>
#include <string>

#include "base/json.h"

namespace store {

// Converts a value parsed by simdjson. Several times faster than parsing the text into a Json directly.
Json to_json_tree(simdjson::dom::element value);

// Parses a whole JSON text, nullopt if it is invalid. For long texts whose depth is known to be limited.
std::optional<Json> parse_json_tree(std::string text);

}  // namespace store

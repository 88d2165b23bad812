#pragma once

#include <nlohmann/json.hpp>
#include <optional>
#include <string>
#include <string_view>

#include "base/lifetime.h"

// Object members are sorted by the bytes of their names. Integers and floating-point numbers are distinct.
using Json = nlohmann::json;

namespace base {

inline constexpr int max_json_depth = 128;

struct JsonOptions {
    int max_depth = max_json_depth;
    bool allows_comments = false;  // true: comments are allowed, as in hand-written settings
};
// Parses a single JSON value, which only white space may surround. Returns nullopt if it is invalid or nested
// too deeply: code that walks through a value recurses at each level.
std::optional<Json> parse_json(std::string_view text, JsonOptions options = {});

// Returns compact JSON. Replaces invalid UTF-8 instead of failing.
std::string serialize_json(const Json& value);

bool is_deeper_than(const Json& value, int levels);

// Accessors that never fail. They return the fallback if the member is missing or has another type, or if
// `object` isn't an object.
const Json& member(const Json& object LIFETIME_BOUND,
                   std::string_view key);  // JSON null when missing
std::string_view text(const Json& object LIFETIME_BOUND, std::string_view key,
                      std::string_view fallback LIFETIME_BOUND = {});
std::optional<std::string> optional_text(const Json& object, std::string_view key);
bool flag(const Json& object, std::string_view key, bool fallback = false);
std::int64_t integer(const Json& object, std::string_view key, std::int64_t fallback = 0);
double number(const Json& object, std::string_view key, double fallback = 0);
std::vector<std::string> texts(const Json& object, std::string_view key);  // only those that are strings
const Json& array(const Json& object LIFETIME_BOUND,
                  std::string_view key);  // an empty array when there is none
bool text_equals(const Json& object, std::string_view key, std::string_view expected);

}  // namespace base

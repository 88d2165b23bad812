#pragma once

#include <nlohmann/json.hpp>
#include <optional>
#include <string>
#include <string_view>

#include "base/lifetime.h"

// Objects keep their members in byte order; whole numbers and fractions stay apart.
using Json = nlohmann::json;

namespace base {

inline constexpr int max_json_depth = 128;

struct JsonForm {
    int levels = max_json_depth;
    bool has_comments = false;  // as in settings that people write
};
// One JSON value of at most so many levels with nothing but white space around it. Whatever walks through a
// value calls itself for each level.
std::optional<Json> read_json(std::string_view text, JsonForm form = {});

// Compact text. Invalid UTF-8 is replaced, so that it never fails.
std::string write_json(const Json& value);

bool is_deeper_than(const Json& value, int levels);

// Readers that never fail: a missing member, a wrong kind or a value that is no object gives the fallback.
const Json& member(const Json& object LIFETIME_BOUND,
                   std::string_view key);  // JSON null when missing
std::string_view text(const Json& object LIFETIME_BOUND, std::string_view key,
                      std::string_view fallback LIFETIME_BOUND = {});
std::optional<std::string> optional_text(const Json& object, std::string_view key);
bool flag(const Json& object, std::string_view key, bool fallback = false);
std::int64_t integer(const Json& object, std::string_view key, std::int64_t fallback = 0);
double number(const Json& object, std::string_view key, double fallback = 0);
std::vector<std::string> texts(const Json& object, std::string_view key);  // the members that are texts
const Json& array(const Json& object LIFETIME_BOUND,
                  std::string_view key);  // an empty array when there is none
bool is_text(const Json& object, std::string_view key, std::string_view expected);

}  // namespace base

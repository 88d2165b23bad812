#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

// Parsers for what the official programs report about usage, versions and a sign-in.
namespace accounts {

Json short_text(const Json& reported, const char* member);  // null unless it is a text of at most 180 bytes

std::vector<std::uint32_t> parse_version_numbers(std::string_view version);
std::vector<std::string> sign_in_output_lines(std::string_view output);  // lines without a link

// Converts limits that come in groups of quota buckets. Returns an entry for each of the first 8 groups.
Json read_quota_group_limits(const Json& groups);

// Parses a limit window from a line such as "Current session: 45% used · resets Jan 3, 2027, 8:09pm (UTC)".
// Returns null if no line begins with `label`, or if it is malformed.
Json parse_usage_limit_line(std::string_view text, std::int64_t now, std::string_view label,
                            std::int64_t minutes);
// Whether the program produced the answer itself, without using a model.
bool is_local_usage(const Json& answer);

Json first_rate_limit_values(const Json& limits);  // an object's values, at most 32

}  // namespace accounts

#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

// Readers of what the official programs say about usage, versions and a sign-in.
namespace accounts {

Json short_text(const Json& told, const char* member);  // null unless it is a text of at most 180 bytes

std::vector<std::uint32_t> parse_version_numbers(std::string_view version);
std::vector<std::string> sign_in_output_lines(std::string_view output);  // worth showing to the user

// Limits that come as groups of quota buckets: one entry for each of the first 8 groups.
Json read_quota_group_limits(const Json& groups);

// The window that a program tells in a line of text, such as
// "Current session: 45% used · resets Jan 3, 2027, 8:09pm (UTC)". Null when no line begins with the label.
Json parse_usage_limit_line(std::string_view text, std::int64_t now, std::string_view label,
                            std::int64_t minutes);
// Whether that text is the program's own answer, for which it asked no model.
bool is_local_usage(const Json& answer);

Json first_rate_limit_values(const Json& limits);  // an object's values, at most 32

}  // namespace accounts

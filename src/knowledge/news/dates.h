#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace news {

// Parses dates such as "Mon, 02 Nov 2026 05:00:00 GMT" and "2026-11-02T06:00:00+01:00". Returns nullopt
// without a time and a zone, since the date is ambiguous then.
std::optional<std::int64_t> parse_feed_date(std::string_view text);

}  // namespace news

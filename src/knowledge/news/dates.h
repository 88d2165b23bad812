#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace news {

// "Mon, 02 Nov 2026 05:00:00 GMT" or "2026-11-02T06:00:00+01:00". Nothing without a time and a zone: nobody
// knows what its writer meant.
std::optional<std::int64_t> read_feed_date(std::string_view text);

}  // namespace news

#pragma once

#include <chrono>
#include <optional>
#include <string_view>

namespace calendar {

// Length of an event, such as "PT1H30M" or "P1W". A day ends at the same local time even if the clocks change
// in between; hours have their actual length.
struct Duration {
    static std::optional<Duration> parse(std::string_view text);  // nullopt if invalid or negative

    std::chrono::days days;
    std::chrono::seconds time;
};

}  // namespace calendar

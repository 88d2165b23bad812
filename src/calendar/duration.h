#pragma once

#include <chrono>
#include <optional>
#include <string_view>

namespace calendar {

// How long an event takes ("PT1H30M", "P1W"). A day ends at the same time by the clock, also where the clocks
// change in between; hours are as long as they are.
struct Duration {
    static std::optional<Duration> read(std::string_view text);  // nothing for one that leads back

    std::chrono::days days;
    std::chrono::seconds time;
};

}  // namespace calendar

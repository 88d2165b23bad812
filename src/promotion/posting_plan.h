#pragma once

#include <chrono>
#include <string_view>

#include "base/json.h"

namespace promotion {

// A posting plan is a project's weekly slots {day, time, type, network, note} in the user's local time.

inline constexpr const char* weekdays[] = {"Monday", "Tuesday",  "Wednesday", "Thursday",
                                           "Friday", "Saturday", "Sunday"};
int weekday_of(std::chrono::local_days day);  // index in `weekdays`

// `name` is "minimal", "small-business" or "intense".
Json template_slots(std::string_view name);

// Validates slots from outside and returns them without unknown members.
Json parse_slots(const Json& slots);

// Returns the posts planned for today and the next six days, with their dates: {at, day, type, network,
// note}. Leaves out those whose time has passed.
Json upcoming_posts(const Json& slots, std::chrono::local_seconds now);

}  // namespace promotion

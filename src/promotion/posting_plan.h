#pragma once

#include <chrono>
#include <string_view>

#include "base/json.h"

namespace promotion {

// A project's weekly rhythm of posts: slots {day, time, type, network, note}, on the person's clock.

inline constexpr const char* weekdays[] = {"Monday", "Tuesday",  "Wednesday", "Thursday",
                                           "Friday", "Saturday", "Sunday"};
int weekday_of(std::chrono::local_days day);  // its place among them

// "minimal", "small-business" or "intense".
Json slots_of_template(std::string_view name);

// Checks slots that somebody else has written, and gives them with nothing else in them.
Json read_slots(const Json& slots);

// The posts that are due in the seven days from that moment on, each with its date: {at, day, type, network,
// note}. What today's clock has passed is left out.
Json upcoming_posts(const Json& slots, std::chrono::local_seconds now);

}  // namespace promotion

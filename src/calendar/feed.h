#pragma once

#include <stop_token>
#include <string>

#include "base/json.h"

namespace calendar {

// What the person's day and the days after it (1 to 60) hold, read afresh from a calendar's private address.
// Fails with what the person can do. The address itself is a secret and stands in no sentence.
Json fetch_ical_calendar_events(std::string_view address, std::int64_t days,
                                const std::stop_token& stop = {});

std::string last_coming_day(std::int64_t days);  // "2026-12-21"

}  // namespace calendar

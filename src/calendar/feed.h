#pragma once

#include <stop_token>
#include <string>

#include "base/json.h"

namespace calendar {

// Downloads a calendar and returns the events of today and the next `days` days (1 to 60). Fails with a
// message that tells the user what to do. The private address is a secret and never part of a message.
Json fetch_ical_calendar_events(std::string_view url, std::int64_t days, const std::stop_token& stop = {});

std::string last_upcoming_day(std::int64_t days);  // "2026-12-21"

}  // namespace calendar

#pragma once

#include <stop_token>
#include <string>

#include "base/json.h"

namespace calendar {

// The events that begin today or in the days after it (1 to 60), read afresh from a calendar's private
// address. Fails with what the person can do. The address itself is a secret and stands in no sentence.
Json fetch_ical_calendar_events(std::string_view address, std::int64_t days,
                                const std::stop_token& stop = {});

}  // namespace calendar

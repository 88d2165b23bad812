#pragma once

#include <string>

#include "base/json.h"
#include "calendar/repeat_rule.h"

namespace calendar {

// Returns the first 80 events of an iCalendar text that take place on the days of the window in the user's
// time zone, including those in progress: objects with `title`, `start`, `timeZone`, `end`, `place` and
// `repeats`. Their dates and times are those in the text. `ownTime` is in the user's time zone, and `lastDay`
// is the last day of an all-day event. Skips what it can't parse.
Json parse_icalendar(std::string text, const Window& window);

}  // namespace calendar

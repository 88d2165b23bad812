#pragma once

#include <string>

#include "base/json.h"
#include "calendar/repeating.h"

namespace calendar {

// The events of an iCalendar text that begin on one of these days, the first 80 in their order: objects with
// `title`, `start`, `timeZone`, `end`, `place` and `repeats`. Days and times are those that the text names.
// What isn't understood is left out.
Json parse_icalendar(std::string text, const Window& window);

}  // namespace calendar

#pragma once

#include <string>

#include "base/json.h"
#include "calendar/repeating.h"

namespace calendar {

// What these days hold by the person's own clock, with what is under way: the first 80 events of an iCalendar
// text in their order, objects with `title`, `start`, `timeZone`, `end`, `place` and `repeats`. Days and
// times are those that the text names; `ownTime` is by the person's clock, `lastDay` that of whole days. What
// isn't understood is left out.
Json parse_icalendar(std::string text, const Window& window);

}  // namespace calendar

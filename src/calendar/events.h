#pragma once

#include <string>

#include "base/json.h"
#include "calendar/repeating.h"

namespace calendar {

// The events of an iCalendar text that begin on one of these days, the first 80 in their order: objects with
// `title`, `start`, `timeZone`, `end`, `place` and `repeats`. Days and times are those that the text names.
// What isn't understood is left out.
Json parse_icalendar(std::string text, const Window& window);

// The same for who asks what the days hold: by the person's own clock, with what is under way, with every
// rule of repetition and however long ago it began. Each event has its `end`, and `ownTime` by that clock, or
// the `lastDay` of whole days.
Json find_events(std::string text, const Window& window);

}  // namespace calendar

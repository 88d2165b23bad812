#pragma once

#include <string>

#include "base/json.h"

namespace feeds {

// Returns today's name day or holiday: {names, holiday, country}, with `stale` if the service doesn't answer
// now. {error: "off"} for a country without such a calendar, {error: "none"} if nothing is known.
Json name_day(const std::string& country, const std::string& time_zone);

}  // namespace feeds

#pragma once

#include <string>

#include "base/json.h"

namespace feeds {

// Whose name day it is, or which holiday: {names, holiday, country}, with `stale` where the service is silent
// now. {error: "off"} for a country without such a calendar, "none" when nothing is known.
Json name_day(const std::string& country, const std::string& time_zone);

}  // namespace feeds

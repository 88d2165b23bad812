#pragma once

#include "base/json.h"

namespace media_tools {

// Returns the weekdays and hours, in the user's time zone, at which posts have got the most reactions.
// `offset` is that time zone's offset from UTC in minutes. A post is {at, likes, comments, shares, saved}.
Json best_times(const Json& posts, int offset);

}  // namespace media_tools

#pragma once

#include "base/json.h"

namespace media_tools {

// The weekdays and hours, on the person's clock, at which an audience has reacted most to the posts so far.
// `offset` is that clock's distance from UTC in minutes. A post says when it went out and what it got: {at,
// likes, comments, shares, saved}.
Json best_times(const Json& posts, int offset);

}  // namespace media_tools

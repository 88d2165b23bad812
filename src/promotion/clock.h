#pragma once

#include "store/connection.h"

namespace promotion {

// How far the person's clock is from UTC, in minutes: what is set for their posts, else what this computer
// shows.
int minutes_from_utc(store::Connection& db);

}  // namespace promotion

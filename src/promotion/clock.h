#pragma once

#include <chrono>
#include <cstdint>

#include "store/connection.h"

namespace promotion {

// How far the person's clock is from UTC, in minutes: what is set for their posts, else what this computer
// shows.
int minutes_from_utc(store::Connection& db);
int minutes_from_utc_here();  // what this computer shows

// Writes down what the person's clock shows, so that everything for posts goes by it.
void set_minutes_from_utc(store::Connection& db, std::int64_t minutes);

// When their clock shows that time, which may be after it has been put forward or back.
std::int64_t seconds_at(store::Connection& db, std::chrono::local_seconds time);

}  // namespace promotion

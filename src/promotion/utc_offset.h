#pragma once

#include <chrono>
#include <cstdint>

#include "store/connection.h"

namespace promotion {

// Returns the user's offset from UTC in minutes: the stored one, otherwise that of this computer.
int utc_offset_minutes(store::Connection& db);
int system_utc_offset_minutes();  // that of this computer

// Stores the user's offset from UTC, which then applies to everything about posts.
void set_utc_offset_minutes(store::Connection& db, std::int64_t minutes);

// Converts the user's local time to seconds since 1970. Takes daylight saving changes into account if the
// user's offset is that of this computer.
std::int64_t local_to_unix_seconds(store::Connection& db, std::chrono::local_seconds time);

}  // namespace promotion

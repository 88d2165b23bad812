#pragma once

#include <filesystem>

#include "agents/teams/stages.h"

namespace teams {

// Queues the member's task in a chat of its own that no list shows, approved as part of what the person has
// confirmed, and notes it in the team run, which is stored. What it has written before a failure is the
// caller's to take back.
void queue_turn(store::Connection& db, const std::filesystem::path& profile, Json& run, Turn turn);

}  // namespace teams

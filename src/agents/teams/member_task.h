#pragma once

#include <filesystem>

#include "agents/teams/stages.h"

namespace teams {

// Queues the member's task in a hidden chat of its own, approved as part of the confirmed team, and saves it
// in the team run. If this fails, the caller has to roll back what was written.
void queue_member_task(store::Connection& db, const std::filesystem::path& profile, Json& run,
                       MemberTask member_task);

}  // namespace teams

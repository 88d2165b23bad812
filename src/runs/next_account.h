#pragma once

#include <optional>
#include <string_view>

#include "store/connection.h"

namespace runs {

// Passes a request whose account can't continue to the next account that the user allows for the agent.
// `reason` is "limit", "sign-in" or "overloaded". The task keeps the work so far as one of its attempts.
// Returns the activity entry that informs the user. nullopt if no account is left; the task is then
// unchanged.
std::optional<Json> switch_to_next_account(store::Connection& db, Json& task, std::string_view reason);

// Gives a new task to the next account if its own one is known to be used up and the next one isn't.
// Otherwise the own account would refuse each message first.
void switch_if_used_up(store::Connection& db, Json& task);

// Whether another account would continue if the request had no data that was approved for this one only.
bool is_switch_blocked_by_data(store::Connection& db, const Json& task);

// Saves the work so far in the task as an attempt. `next` is the activity entry that tells who continues.
void add_attempt(Json& task, const Json& next);

}  // namespace runs

#pragma once

#include "base/json.h"

// Converts what official programs report about an account to the format in which it is stored.
namespace accounts {

// Returns {usedPercent, windowDurationMins, resetsAt}, with null for missing or invalid values. Returns null
// if `window` is not an object.
Json normalize_limit_window(const Json& window);
bool has_usage_limits(const Json& limits);

// If the new observation has no limits, copies those of the previous one (null: none) with their time.
void carry_forward_usage_limits(Json& observation, const Json& previous);

// Returns the account as updated by a successful observation, null if that doesn't make it connected.
Json build_connected_account(const Json& account, const Json& observation);

// Returns the settings row with the limits that Claude Code reported during a run.
Json limit_record(const Json& account, const Json& reported);

}  // namespace accounts

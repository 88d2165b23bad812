#pragma once

#include "base/json.h"

// What an official program told about an account, brought into the form in which it is kept.
namespace accounts {

// {usedPercent, windowDurationMins, resetsAt}, each null when it was not told or makes no sense. Null for
// anything but an object.
Json normalize_limit_window(const Json& window);
bool has_usage_limits(const Json& limits);

// An answer without limits keeps those of the previous observation (null: none), with their time.
void carry_forward_usage_limits(Json& observation, const Json& previous);

// The account as it stands after a successful observation; null when that does not make it connected.
Json build_connected_account(const Json& account, const Json& observation);

// The row that says how near the account is to its limit, from what Claude Code told during a run.
Json limit_record(const Json& account, const Json& told);

}  // namespace accounts

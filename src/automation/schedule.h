#pragma once

#include <string>
#include <string_view>

#include "store/connection.h"

// Schedules: settings rows with work that an agent does without being asked, at times of the day or when a
// watched page has changed.
namespace automation {

inline constexpr std::string_view schedule_prefix = "schedule:";
bool is_schedule_id(std::string_view id);

// Fails with the message of the first rule that is violated.
void check_schedule(store::Connection& db, const Json& schedule);

// Saves the schedule as the user confirmed it, with the current rights of its agent, and returns the saved
// record. Members that runs have written are kept from the stored record.
Json save_schedule(store::Connection& db, Json schedule, bool is_confirmed);

void delete_schedule(store::Connection& db, const std::string& id);

// Returns the account for its runs: the schedule's own, otherwise the agent's.
std::string account_of(const Json& schedule, const Json& agent);
// Fails with a message that tells the user what to choose if there is no usable account.
void check_account(store::Connection& db, const std::string& account);

// Whether the agent of a schedule or of a workflow step needs the internet. Offline, such work waits, since a
// start that fails isn't repeated on that day.
bool needs_internet(store::Connection& db, const Json& work);

// Whether the text is one of the ready-made tasks that the page offers, in any language.
bool is_predefined_task(std::string_view prompt);

}  // namespace automation

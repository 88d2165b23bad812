#pragma once

#include <string>
#include <string_view>

#include "store/connection.h"

// A schedule is a settings row: what one agent does without being asked, at times of the day or whenever a
// watched page has changed.
namespace automation {

inline constexpr std::string_view schedule_prefix = "schedule:";
bool is_schedule_id(std::string_view id);

// Fails with the sentence of the first rule that does not hold.
void check_schedule(store::Connection& db, const Json& schedule);

// Writes it as the person confirmed it, with the rights that its agent has now. What its runs have left in
// the stored record stays. Gives the record as written.
Json save_schedule(store::Connection& db, Json schedule, bool is_confirmed);

void delete_schedule(store::Connection& db, const std::string& id);

// The account that its runs use: its own, else its agent's.
std::string account_of(const Json& schedule, const Json& agent);
// Fails with what the person has to choose where there is none.
void check_account(store::Connection& db, const std::string& account);

// Whether the agent of a schedule, or of a workflow's step, can't work offline. What is due waits then: a
// start that fails isn't made again that day.
bool needs_internet(store::Connection& db, const Json& work);

// Whether the text is one of the ready-made tasks that the page offers, in whatever language.
bool is_ready_made(std::string_view prompt);

}  // namespace automation

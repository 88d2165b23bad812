#pragma once

#include <string>
#include <string_view>

#include "store/workspace.h"

// Daily journal of the runs that agents have finished, with the user's own note. Days are local dates such as
// "2026-03-09".
namespace automation {

std::string today();

// Returns {day, done, failed, agents, projects, plans, items, note}. Fails with "Choose a day" if the date is
// invalid.
Json journal_day(store::Workspace& workspace, const std::string& day);

// Returns the latest 60 days with a finished run or a note, including today: [{day, runs, note}].
Json journal_days(store::Workspace& workspace);

void save_journal_note(store::Connection& db, const std::string& day, std::string_view note);

}  // namespace automation

#pragma once

#include <string>
#include <string_view>

#include "store/workspace.h"

// Day by day what the agents have finished, and the person's own note. Days are those of this computer's
// clocks, "2026-03-09".
namespace automation {

std::string today();

// {day, done, failed, agents, projects, plans, items, note}. Fails with "Choose a day".
Json journal_day(store::Workspace& workspace, const std::string& day);

// The latest 60 days on which something was finished or noted, and today: [{day, runs, note}].
Json journal_days(store::Workspace& workspace);

void save_journal_note(store::Connection& db, const std::string& day, std::string_view note);

}  // namespace automation

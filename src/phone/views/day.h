#pragma once

#include <string>

#include "phone/views/records.h"

// Data for the phone's start pages, apart from the agents' work.
namespace phone {

Json draft_posts(const Json& drafts);  // reads file times from disk
Json planned_posts(store::Connection& db);

// Returns the limits of accounts that report them: {id, name, method, plan, limits}, the limits as the
// programs reported them.
Json account_limits(store::Connection& db);

// Returns the to-dos, including those done in the last two days.
Json todo_list(store::Connection& db, const store::CachedList<ShownAgent>& agents,
               const store::CachedList<ShownProject>& projects);

// Returns today's schedules: {date, schedules}.
Json todays_schedules(store::Connection& db);

std::string user_name(store::Connection& db);  // empty if unknown
std::string computer_name();

}  // namespace phone

#pragma once

#include <string>

#include "phone/views/records.h"

// Data for the phone's start pages, apart from the agents' work.
namespace phone {

Json posts_that_wait(const Json& drafts);  // reads file times from disk
Json planned_posts(store::Connection& db);

// Returns the limits of accounts that report them: {id, name, method, plan, limits}, the limits as the
// programs reported them.
Json limits_of_accounts(store::Connection& db);

// Returns the to-dos, including those done in the last two days.
Json todo_list(store::Connection& db, const store::KeptList<ShownAgent>& agents,
               const store::KeptList<ShownProject>& projects);

// Returns today's schedules: {date, schedules}.
Json schedules_of_today(store::Connection& db);

std::string name_of_person(store::Connection& db);  // empty if unknown
std::string name_of_computer();

}  // namespace phone

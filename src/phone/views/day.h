#pragma once

#include <string>

#include "phone/views/records.h"

// What the phone's first pages show beside the work of agents.
namespace phone {

Json posts_that_wait(const Json& drafts);  // looks at their files
Json planned_posts(store::Connection& db);

// What is left of the accounts that can say so: {id, name, method, plan, limits}, the limits as their
// programs told them.
Json limits_of_accounts(store::Connection& db);

// The tasks, with those that were done in the last two days.
Json todo_list(store::Connection& db, const store::KeptList<ShownAgent>& agents,
               const store::KeptList<ShownProject>& projects);

// What starts by itself today: {date, schedules}.
Json schedules_of_today(store::Connection& db);

std::string name_of_person(store::Connection& db);  // empty when nobody has told it
std::string name_of_computer();

}  // namespace phone

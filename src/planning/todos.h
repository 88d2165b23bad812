#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "store/connection.h"

// The list of tasks that the person and the agents share. Each is an object with a title, a note, a due day,
// an owner ("user", an agent's id, or empty: anyone), a project, a status ("open", "doing" or "done") and a
// result.
namespace planning {

Json load_todos(store::Connection& db);  // the newest first

// Changes the task that `changes` names by its id, or adds one; `by` is "user" or an agent's id. Gives the
// task as it is then. Fails with what is wrong about it, and nothing has changed. A new one can be given its
// id.
Json save_todo(store::Connection& db, const Json& changes, std::string_view by, std::string_view new_id = "");

void delete_todo(store::Connection& db, std::string_view id);
std::size_t clear_done_todos(store::Connection& db);  // gives how many went

// When an agent is removed, its tasks are for whoever is free; those of a removed project belong to none.
void forget_agent(store::Connection& db, std::string_view id);
void forget_project(store::Connection& db, std::string_view id);

// Whether an agent of these projects may see the task and work on it. A run's own project counts among its
// agent's: whoever is asked in a project knows its tasks, and belongs to it no more than before.
bool is_todo_for(const Json& todo, std::string_view agent, const std::vector<std::string>& projects);
std::vector<std::string> projects_of(store::Connection& db, std::string_view agent, std::string_view own);

// What an agent is shown of the list: open tasks, what is due first, at most 40.
Json open_todos_for(store::Connection& db, std::string_view agent, std::string_view own = "");

// The same as a paragraph of its instructions, with the first ten.
std::string describe_todos(const Json& open);

}  // namespace planning

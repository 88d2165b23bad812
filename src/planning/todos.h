#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "store/connection.h"

// Task list that the user and the agents share. Each task has a title, a note, a due day, an owner ("user",
// an agent's id, or empty: anyone), a project, a status ("open", "doing" or "done") and a result.
namespace planning {

Json load_todos(store::Connection& db);  // newest first

// Changes the task whose id is in `changes`, or adds one, and returns it. `by` is "user" or an agent's id;
// `new_id` is for a new task. Fails with the reason if a value is invalid, without changing anything.
Json save_todo(store::Connection& db, const Json& changes, std::string_view by, std::string_view new_id = "");

void delete_todo(store::Connection& db, std::string_view id);
std::size_t clear_done_todos(store::Connection& db);  // returns how many were deleted

// Call when an agent or a project is deleted. Tasks of the agent are then for anyone, those of the project
// belong to none.
void unassign_agent(store::Connection& db, std::string_view id);
void unassign_project(store::Connection& db, std::string_view id);

// Whether an agent with these projects may see and change the task. projects_of() adds the project of the run
// (`run_project`): an agent that is asked in a project knows its tasks without belonging to it.
bool is_todo_for(const Json& todo, std::string_view agent, const std::vector<std::string>& projects);
std::vector<std::string> projects_of(store::Connection& db, std::string_view agent,
                                     std::string_view run_project);

// Returns the open tasks that an agent sees, earliest due day first, at most 40.
Json open_todos_for(store::Connection& db, std::string_view agent, std::string_view run_project = "");

// Returns a paragraph of the agent's instructions with the first ten of these tasks.
std::string describe_todos(const Json& open);

}  // namespace planning

#pragma once

#include <string_view>
#include <vector>

#include "runs/request_text.h"
#include "store/connection.h"

// Results of workers. The team run has an entry for each worker in `workerOutputs`, whose size is limited.
namespace teams {

// Returns the entry for a worker's task. `tasks` are those of the team: the entry includes the files of the
// worker's earlier turns.
Json result_of(const Json& task, const Json& snapshot, const std::vector<store::Record>& tasks);

// Returns a function that finds a task by its id, for joining the parts of an answer.
runs::FindTask task_finder(const std::vector<store::Record>& tasks LIFETIME_BOUND);

// Replaces the worker's earlier result. If the new one failed, the earlier one stays and gets its error.
void add_result(Json& run, Json result);

bool has_truncated_result(const Json& run);

bool have_changed_files(const std::vector<store::Record>& tasks);

}  // namespace teams

#pragma once

#include <string_view>
#include <vector>

#include "runs/request_text.h"
#include "store/connection.h"

// What workers hand in: the team run keeps one entry for each of them in `workerOutputs`, of limited size
// however much they write.
namespace teams {

// `tasks` are the team's, so that the entry names the files of the worker's earlier turns, too.
Json result_of(const Json& task, const Json& snapshot, const std::vector<store::Record>& tasks);

// Finds the runs that gave the earlier parts of an answer.
runs::FindTask among(const std::vector<store::Record>& tasks LIFETIME_BOUND);

// Takes the place of the worker's earlier result. Of one that failed only the error does.
void add_result(Json& run, Json result);

bool has_cut_result(const Json& run);

// Whether a worker has changed files.
bool have_changed_files(const std::vector<store::Record>& tasks);

}  // namespace teams

#pragma once

#include <string_view>

#include "runs/preparation.h"

// What can still change in a task that waits for approval. The changes are made in the task alone, until it
// is saved with the sentence that the person approves.
namespace runs {

void set_effort(Json& task, std::string_view effort);
void answer_without_tools(Json& task);  // where an agent program would have had some

void save_waiting(store::Connection& db, const Json& task);

}  // namespace runs

#pragma once

#include "runs/turns.h"
#include "store/connection.h"

namespace runs {

// Sets the final state of the run's task.
void finish(providers::Run& run, const Outcome& outcome);

// Saves the task with everything else that a finished run leaves in the workspace. If only the task can be
// saved, it is saved as failed, without the answer.
enum class SaveResult { all, task_only, none };
SaveResult try_save_run(providers::Run& run, bool has_answer);

inline constexpr const char* save_failed_message =
    "Provider answered but local saving failed. Keep this window open and copy the response before retrying.";

// Saves the answer in the conversation (for a summary: as the conversation's note), the usage and the task,
// in one transaction. Without an answer, saves only the task.
void save_finished_run(store::Connection& db, const Json& task, bool has_answer);

// Returns what the chat shows as the answer of a completed task. Omits what the agent said while it worked if
// it sums that up at the end.
std::string_view shown_answer(const Json& task);

}  // namespace runs

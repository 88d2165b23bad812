#pragma once

#include "runs/turns.h"
#include "store/connection.h"

namespace runs {

// Gives the run's record its last state.
void finish(providers::Run& run, const Outcome& outcome);

// Stores it with everything that a finished run leaves in the workspace. Where only the record itself can be
// stored, it says so.
enum class Saved { all, record, nothing };
Saved save_end(providers::Run& run, bool has_answer);

inline constexpr const char* not_saved =
    "Provider answered but local saving failed. Keep this window open and copy the response before retrying.";

// The answer in the conversation (a summary: the conversation's note), what it used, the task and its event:
// all of it or nothing. Without an answer only the last two.
void save_finished_run(store::Connection& db, const Json& task, bool has_answer);

// What the chat shows as the answer of a completed task: without what its agent said on the way, where it
// sums that up at the end.
std::string_view shown_answer(const Json& task);

}  // namespace runs

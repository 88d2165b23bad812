#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "store/profile.h"

// Of a long conversation later runs get the newest messages only. What was before them stands in a summary,
// which an agent writes from time to time as a run of its own and which is kept in the shared memory.
namespace runs {

enum class Occasion { finished_run, wish };  // a wish is fulfilled for a single new message

// Queues a run that brings the summary of the task's conversation up to date. False when none is due.
bool update_summary(store::Profile& profile, const Json& task, Occasion occasion);

// The same for a conversation, because the person wants it. Fails with "There is nothing to summarise yet".
bool summarize(store::Profile& profile, std::string_view conversation);

// The summary as prompts carry it; nothing while all of the conversation goes along anyway.
std::optional<std::string> load_summary(store::Connection& db, std::string_view conversation);

// How much of the conversation the next run gets, and how far the summary reaches.
Json context_status(store::Connection& db, std::string_view conversation);

}  // namespace runs

#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "store/profile.h"

// Summaries of long conversations. Later runs only receive the newest messages; a summary replaces the older
// ones. An agent updates it from time to time, in a run of its own. It is kept in the shared memory.
namespace runs {

enum class SummaryTrigger { finished_run, user_request };  // user_request: even for one new message

// Queues a run that updates the summary of the task's conversation. Returns false if no update is due.
bool update_summary(store::Profile& profile, const Json& task, SummaryTrigger trigger);

// Like update_summary(), but for a conversation, at the user's request. Throws if there is nothing to
// summarize yet.
bool summarize(store::Profile& profile, std::string_view conversation);

// Returns the summary for prompts. nullopt if there is none, or if the whole conversation is sent anyway.
std::optional<std::string> load_summary(store::Connection& db, std::string_view conversation);

// Returns how much of the conversation the next run receives, and how far the summary reaches.
Json context_status(store::Connection& db, std::string_view conversation);

}  // namespace runs

#pragma once

#include <string>

#include "store/profile.h"

namespace runs {

// Adds a note from the app to the task's conversation, about something that the agent didn't say. Never
// throws. Does nothing for runs without a chat, such as those that write summaries.
void post_note(store::Profile& profile, const Json& task, const std::string& text, const Json& more = {});

// For callers that hold the workspace lock. Throws if the note can't be saved.
void post_note(store::Connection& db, const Json& task, const std::string& text, const Json& more = {});

}  // namespace runs

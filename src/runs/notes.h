#pragma once

#include <string>

#include "store/profile.h"

namespace runs {

// Tells the person in the task's conversation what the agent did not say itself. Never fails; the runs that
// write summaries have nobody to tell.
void post_note(store::Profile& profile, const Json& task, const std::string& text, const Json& more = {});

// The same while the workspace is locked. Fails as the store does.
void post_note(store::Connection& db, const Json& task, const std::string& text, const Json& more = {});

}  // namespace runs

#pragma once

#include "browser/browsers.h"
#include "providers/agent_run.h"

namespace browser {

// Sets where runs find their agents' browsers. Call it before the first run, and with null before `browsers`
// is destroyed.
void set_browsers(Browsers* browsers);

// Returns the tool through which an agent uses its browser. If it isn't available, the run continues without
// it.
std::optional<providers::ToolServer> offer_browser(const providers::AgentRun& agent);

// Tells the agent why it has no browser now and what it can do about that. Empty if there is nothing to tell.
std::string missing_browser_note(const providers::AgentRun& agent);

}  // namespace browser

#pragma once

#include "browser/browsers.h"
#include "providers/agent_run.h"

namespace browser {

// Where runs find their agents' browsers. Handed over before the first run; null once nobody keeps them.
void set_browsers(Browsers* browsers);

// The tool by which an agent uses its browser. A run for which it cannot be had goes on without it.
std::optional<providers::ToolServer> offer_browser(const providers::AgentRun& agent);

// Why the agent has none now, and what it can do about that.
std::string tell_browser(const providers::AgentRun& agent);

}  // namespace browser

#pragma once

#include <atomic>
#include <chrono>

#include "platform/child.h"
#include "providers/agent_input.h"

namespace providers {

// How long background tasks of an agent that has answered may go on without any event. Tests shorten it.
extern std::atomic<std::chrono::milliseconds> background_timeout;
// How long to wait after the answer if only servers are left, which never end by themselves.
extern std::atomic<std::chrono::milliseconds> server_grace_period;

// Sends the input to a started agent program, applies its events to the task, and returns its answer. What
// was received before a failure stays in the run.
Turn run_agent_stream(AgentRun& agent, platform::Child program, const AgentInput& input);

}  // namespace providers

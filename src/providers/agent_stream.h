#pragma once

#include <atomic>
#include <chrono>

#include "platform/child.h"
#include "providers/agent_input.h"

namespace providers {

// How long an agent that has answered may leave things running without a sign of them. Tests shorten it.
extern std::atomic<std::chrono::milliseconds> longest_background;
// And how long when these are only servers, which never end by themselves.
extern std::atomic<std::chrono::milliseconds> patience_with_servers;

// Gives a started agent program its input, follows what it says and does into the task, and ends with its
// answer. What had come before a failure stays in the run.
Turn follow_agent(AgentRun& agent, platform::Child program, const AgentInput& input);

}  // namespace providers

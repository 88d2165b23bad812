#pragma once

#include <span>

#include "providers/agent_run.h"

namespace providers {

// A paragraph about this run for the agent's instructions, beside what the request itself says; often empty.
using Paragraph = std::string (*)(const AgentRun& agent);

// What every room has to say, in the order in which the agent reads it. Handed over once, before the first
// run.
void set_paragraphs(std::span<const Paragraph> paragraphs);

// What this room has to say.
std::string tell_asked_by_agent(const AgentRun& agent);
std::string tell_switched_on(const AgentRun& agent);
std::string tell_drawn_pictures(const AgentRun& agent);
std::string tell_missing_setup(const AgentRun& agent);
std::string tell_chat_formatting(const AgentRun& agent);

std::string build_prompt_additions(const AgentRun& agent);

}  // namespace providers

#pragma once

#include <optional>
#include <string>

#include "providers/agent_run.h"

// What an agent gets in a run to work with its colleagues, its plans and the shared tasks.
namespace agents {

// Reviews, parts of a team's work and quick answers do without.
bool has_agent_tools(const Json& task);

std::optional<providers::ToolServer> offer_agent_tools(const providers::AgentRun& agent);

// Paragraphs of its instructions.
std::string tell_colleagues(store::Connection& db, const Json& task);
std::string tell_plans(store::Connection& db, const Json& task);
std::string tell_todos(store::Connection& db, const Json& task);
std::string tell_answered_by_agent(const providers::AgentRun& agent);

}  // namespace agents

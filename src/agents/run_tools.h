#pragma once

#include <optional>
#include <string>

#include "providers/agent_run.h"

// Tools and instructions with which an agent reaches its colleagues, its plans and the shared tasks.
namespace agents {

// Whether the run gets these tools. Reviews, tasks of a team and quick answers don't, nor do agents for which
// the user has switched them off.
bool has_agent_tools(const Json& task);

std::optional<providers::ToolServer> offer_agent_tools(const providers::AgentRun& agent);

// Return paragraphs of the agent's instructions, empty if they don't apply.
std::string colleagues_note(store::Connection& db, const Json& task);
std::string plans_note(store::Connection& db, const Json& task);
std::string todos_note(store::Connection& db, const Json& task);
std::string answering_agent_note(const providers::AgentRun& agent);

}  // namespace agents

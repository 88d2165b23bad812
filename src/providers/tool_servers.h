#pragma once

#include "providers/agent_run.h"

namespace providers {

// The tool servers that the agent may use, the app's own ones and the user's.
std::vector<ToolServer> list_tool_servers(const AgentRun& agent);

// The full names of their tools, for a list of allowed ones.
std::vector<std::string> list_tools(const std::vector<ToolServer>& servers, bool read_only);

// {"mcpServers": {…}}, the configuration that agent programs read.
Json describe_tool_servers(const std::vector<ToolServer>& servers);

}  // namespace providers

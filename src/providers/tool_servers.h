#pragma once

#include <optional>
#include <span>

#include "providers/agent_run.h"

namespace providers {

// Returns one of the app's own tool servers, nullopt if the agent doesn't get it for this run.
using OfferToolServer = std::optional<ToolServer> (*)(const AgentRun& agent);

// Sets the servers from all source folders, in the order in which agents see them. Call once, before the
// first run.
void set_tool_servers(std::span<const OfferToolServer> offers);

// Tool servers from this source folder.
std::optional<ToolServer> offer_history(const AgentRun& agent);
std::optional<ToolServer> offer_work_programs(const AgentRun& agent);
std::optional<ToolServer> offer_work_folder(const AgentRun& agent);
std::optional<ToolServer> offer_projects(const AgentRun& agent);
std::optional<ToolServer> offer_attached_files(const AgentRun& agent);

// Returns a server that is the app itself, started with a mode argument.
ToolServer make_app_server(const char* name, std::vector<const char*> tools,
                           std::vector<std::string> arguments);

// Returns the tool servers that the agent may use: the app's own ones and the user's.
std::vector<ToolServer> list_tool_servers(const AgentRun& agent);

// Returns the full names of the servers' tools, for a list of allowed ones.
std::vector<std::string> list_tools(const std::vector<ToolServer>& servers, bool read_only);

// Returns {"mcpServers": {…}}, the configuration that agent programs read.
Json describe_tool_servers(const std::vector<ToolServer>& servers);

}  // namespace providers

#pragma once

#include <optional>
#include <span>

#include "providers/agent_run.h"

namespace providers {

// Gives one of the app's own servers when the agent gets it for this run.
using OfferToolServer = std::optional<ToolServer> (*)(const AgentRun& agent);

// What every room offers, in the order in which agents see it. Handed over once, before the first run.
void set_tool_servers(std::span<const OfferToolServer> offers);

// What this room offers.
std::optional<ToolServer> offer_history(const AgentRun& agent);
std::optional<ToolServer> offer_work_programs(const AgentRun& agent);
std::optional<ToolServer> offer_work_folder(const AgentRun& agent);
std::optional<ToolServer> offer_projects(const AgentRun& agent);
std::optional<ToolServer> offer_attached_files(const AgentRun& agent);

// The app itself, started with a mode argument.
ToolServer own_server(const char* name, std::vector<const char*> tools, std::vector<std::string> arguments);

// The tool servers that the agent may use, the app's own ones and the user's.
std::vector<ToolServer> list_tool_servers(const AgentRun& agent);

// The full names of their tools, for a list of allowed ones.
std::vector<std::string> list_tools(const std::vector<ToolServer>& servers, bool read_only);

// {"mcpServers": {…}}, the configuration that agent programs read.
Json describe_tool_servers(const std::vector<ToolServer>& servers);

}  // namespace providers

#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

// Tool servers that the person brings along: programs of others, kept in the settings row "mcp-servers" and
// started by the agent programs.
namespace outside {

// Whether the server can be started as it stands.
bool is_complete(const Json& server);

// Those of the row's servers that an agent gets, in their order.
std::vector<Json> servers_for(const Json& row, std::string_view agent);

// Starts the server once and asks it what it can do: {ok, server, tools}. It has ended when this returns.
// Fails with what the server, or the system, had against it.
Json test_server(const Json& server);

}  // namespace outside

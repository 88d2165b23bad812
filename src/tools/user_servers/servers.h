#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

// Third-party tool servers that the user has added. They are stored in the settings row "mcp-servers" and
// started by the agent programs.
namespace user_servers {

// Whether the server's settings are valid, so that it can be started.
bool is_valid_server(const Json& server);

// Returns the enabled servers of the row that the agent may use, in order.
std::vector<Json> servers_for(const Json& row, std::string_view agent);

// Starts the server, asks for its tools and stops it. Returns {ok, server, tools}. Fails with the error of
// the server or the system.
Json test_server(const Json& server);

}  // namespace user_servers

#pragma once

#include <functional>
#include <string>
#include <vector>

#include "base/json.h"

namespace tools {

// How one tool server differs from the others.
struct ServerProfile {
    const char* name;
    std::string version;
    std::size_t read_limit;  // bytes of one request line, its line feed included
    enum LongLine { read_on_in_pieces, end_server } long_line = read_on_in_pieces;
    enum Protocol { of_client, fixed } protocol = of_client;
    bool lists_prompts_and_resources = false;
    const char* unsupported = "Unsupported method";
};

struct Tool {
    Json descriptor;  // name, description, inputSchema and what else the client is told
    // Gives the tool's text; its Failure is told to the agent as a failing result.
    std::function<std::string(const Json& arguments)> run;
};

// Answers requests on standard input until it ends. Fails with "MCP input failed", "MCP request too large" or
// "MCP output failed".
void serve(const ServerProfile& profile, const std::vector<Tool>& tools);

}  // namespace tools

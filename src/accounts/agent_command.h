#pragma once

#include <string>
#include <vector>

#include "base/json.h"

namespace accounts {

// The agent program that an account names: a known one by its `acpAgent`, or any by its `command` and `args`.
// It speaks the Agent Client Protocol.
struct AgentCommand {
    std::string program;
    std::vector<std::string> arguments;
    std::string install;  // how to get a known one
};

// Fails with what the user has to enter.
AgentCommand agent_command(const Json& account);

}  // namespace accounts

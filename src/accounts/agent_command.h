#pragma once

#include <string>
#include <vector>

#include "base/json.h"

namespace accounts {

// Command that starts an account's agent program, which speaks the Agent Client Protocol. The account names
// either a known agent (`acpAgent`) or any program (`command` and `args`).
struct AgentCommand {
    std::string program;
    std::vector<std::string> arguments;
    std::string install;  // download page or install command of a known agent
};

// Fails with a message that tells the user what to enter.
AgentCommand agent_command(const Json& account);

}  // namespace accounts

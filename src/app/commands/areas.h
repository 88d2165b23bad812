#pragma once

#include <vector>

#include "app/command.h"

// One function for each area, in the file of its name.
namespace app {

std::vector<Command> account_commands();
std::vector<Command> attachment_commands();
std::vector<Command> file_commands();
std::vector<Command> folder_commands();
std::vector<Command> page_commands();
std::vector<Command> run_commands();
std::vector<Command> tool_commands();
std::vector<Command> workspace_commands();

}  // namespace app

#pragma once

#include <string_view>

#include "runs/preparation_steps.h"

namespace runs {

// Adds to the task what the agent may do with files, programs and websites. This depends on its settings and
// on the restrictions that the program of its account supports.
void add_work_settings(Preparation& preparation);

// Adapts the task to another account that continues it. The approved rights stay the same, or become narrower
// if the account's program can't be restricted to them.
void adapt_to_account(Json& task, const Json& previous_account);

// Adds the user's own instructions for the agent program, if the account doesn't see their file.
void add_user_instructions(Json& task);

// The tools that can be switched off for an agent.
inline constexpr std::string_view tool_switches[] = {"web", "shell", "edit", "browser", "delegate"};

Json switched_off_tools(const Json& agent);

// Return the folder for downloads of the agents' browsers: the one chosen by the user, and the default.
std::string downloads_folder(store::Connection& db);
std::string default_downloads_folder();

}  // namespace runs

#pragma once

#include <string_view>

#include "runs/preparation_steps.h"

namespace runs {

// What the agent may do with files, programs and websites, from its settings and what its account's program
// can be held to.
void add_work_settings(Preparation& preparation);

// Another account goes on with the task, under the rights that were approved: the same, or narrower ones
// where its program can't be held to them.
void settle_for_account(Json& task, const Json& account_before);

// The user's own instructions to the agent program, for an account that does not see their file.
void add_user_instructions(Json& task);

// What can be switched off for an agent.
inline constexpr std::string_view tool_switches[] = {"web", "shell", "edit", "browser", "delegate"};

// What an agent's record says of the tools that it never gets.
Json switched_off_tools(const Json& agent);

// Where its browser puts what it fetches, and where it does so as long as the person has chosen nothing.
std::string downloads_folder(store::Connection& db);
std::string usual_downloads_folder();

}  // namespace runs

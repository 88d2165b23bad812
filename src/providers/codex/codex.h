#pragma once

#include <string>

#include "providers/agent_events.h"
#include "providers/agent_input.h"
#include "providers/agent_programs.h"

// Functions for the row of Codex in agent_programs(), see program.cpp.
namespace providers {

AgentProgram codex_program();

void add_codex_arguments(platform::Program& start, const AgentRun& agent, const AgentInput& input);
// Lets Codex start without those of the user's tool servers that have failed to start. Otherwise it would not
// work at all.
bool prepare_codex_retry(platform::Program& start, std::string_view failure);
bool is_codex_sandbox_race(std::string_view failure);
AgentEvent read_codex_event(const Json& event, const Json& plan);

std::vector<std::string> codex_one_shot_arguments(const std::string& model);
std::string parse_codex_answer(std::string_view output);

// Copies the user's rules that forbid commands into the account's own Codex home, if it has one.
void copy_codex_deny_rules(const AgentRun& agent);
// Adds the plugins and tool servers of the user that the run asks for to the account's home. The user's own
// home already has them.
void add_personal_setup(platform::Program& start, const AgentRun& agent);

// Changes the event's token counts to those of this turn. Codex reports the counts of the whole session at
// the end of each turn.
void convert_codex_usage(Json& event, Session& session);

// Returns a prompt paragraph about the user's own plugins and connectors, for runs without them. They would
// cost tokens in every step.
std::string missing_codex_setup_note(const AgentRun& agent);
Json choose_codex_plugins(const std::vector<std::string>& names);

// Removes conversations and their titles from Codex's databases if their transcript is no longer readable.
void delete_codex_threads(const std::filesystem::path& home, const std::string& session);

// Returns who is signed in, the plan, what is left of its limits, and the available models.
Json observe_codex(const std::filesystem::path& profile_folder, const Json& account,
                   const std::stop_token& stop);

// Whether the account needs a sign-in. Users with a model service of their own may not need one.
bool codex_needs_sign_in(const std::filesystem::path& profile_folder, const Json& account,
                         const std::stop_token& stop);
void add_codex_sign_in(platform::Program& start, const std::filesystem::path& home);

}  // namespace providers

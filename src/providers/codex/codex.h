#pragma once

#include <string>

#include "providers/agent_events.h"
#include "providers/agent_input.h"
#include "providers/agent_programs.h"

// What the row of Codex (program.cpp) takes from the files beside it.
namespace providers {

AgentProgram codex_program();

void add_codex_arguments(platform::Program& start, const AgentRun& agent, const AgentInput& input);
// A tool server of the person's that can't be started keeps Codex from working; then it goes on without.
bool ask_less_of_codex(platform::Program& start, std::string_view failure);
bool missed_cover_of_codex(std::string_view failure);
AgentEvent read_codex_event(const Json& event, const Json& plan);

std::vector<std::string> codex_question(const std::string& model);
std::string codex_answer(std::string_view output);

// What the person forbids Codex holds for accounts with a home of their own, too.
void bring_forbidding_rules(const AgentRun& agent);
// The user's own plugins and tool servers, as the run asks for them. An account with a home of its own gets
// them there; in the user's own home they are already.
void add_personal_setup(platform::Program& start, const AgentRun& agent);

// Codex tells at the end of a turn what the whole session has used. Leaves this turn's part in the event.
void count_codex_turn(Json& event, Session& session);

// For runs without the user's own plugins and connectors, which would cost tokens in every step.
std::string codex_note(const AgentRun& agent);
Json choose_codex_plugins(const std::vector<std::string>& names);

// It keeps what was said, and titles made of it, also in databases. Forgets there all whose transcript can't
// be read.
void forget_codex_threads(const std::filesystem::path& home, const std::string& session);

// Who is signed in, on what plan, what is left of its limits, and which models there are.
Json observe_codex(const std::filesystem::path& profile_folder, const Json& account,
                   const std::stop_token& stop);

// Some people use it with a service of their own, for which nobody signs in.
bool codex_needs_sign_in(const std::filesystem::path& profile_folder, const Json& account,
                         const std::stop_token& stop);
void bring_codex_sign_in(platform::Program& start, const std::filesystem::path& home);

}  // namespace providers

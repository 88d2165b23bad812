#pragma once

#include <string>
#include <vector>

#include "providers/agent_events.h"
#include "providers/agent_input.h"
#include "providers/agent_programs.h"

// Functions for the row of Claude Code in agent_programs(), see program.cpp.
namespace providers {

AgentProgram claude_program();

void add_claude_arguments(platform::Program& start, const AgentRun& agent, const AgentInput& input);
bool prepare_claude_retry(platform::Program& start, std::string_view failure);

// Returns settings that make an agent ask before it acts. The user's own settings, skills, subagents and
// hooks may let Claude Code act without asking, but that was meant for the user's own work. These
// settings override them, together with the environment variable below.
Json claude_ask_settings(const AgentRun& agent, const std::filesystem::path& home);
inline constexpr const char* claude_restrict_variable = "CLAUDE_CODE_RESTRICT_PERSONAL_CONFIG";
// Returns the built-in tools of an agent that may not leave its folder.
std::vector<std::string> claude_tools_in_folder(store::Rights rights);
// Returns options for a session over ACP, in which Tavrel answers for the user.
Json claude_session_options(const AgentRun& agent, const std::filesystem::path& home);

AgentEvent read_claude_event(const Json& event, const Json& plan);

std::vector<std::string> claude_one_shot_arguments(const std::string& model);
std::string parse_claude_answer(std::string_view output);

// Returns a prompt paragraph about the user's own plugins: which there are, and how to ask for them. For runs
// without them, since they would cost tokens in every step.
std::string claude_setup_note(const AgentRun& agent);
Json choose_claude_plugins(const std::vector<std::string>& names);

// Removes the folder in which Claude Code keeps a session's background work.
void remove_claude_job(const std::filesystem::path& home, const std::string& session);

// Returns who is signed in, the plan and what is left of its limits. Renews the sign-in if necessary.
Json observe_claude(const std::filesystem::path& profile_folder, const Json& account,
                    const std::stop_token& stop);
// Release of Claude Code to download if no recent one is installed. with_recent_claude() returns the
// account with a program that is recent enough for observe_claude(). It fails with the kind
// accounts::lacks_program if there is none.
inline constexpr std::string_view claude_release_version = "2.1.318";
extern const std::string_view claude_release_digest;
Json with_recent_claude(const std::filesystem::path& profile_folder, Json account,
                        const std::stop_token& stop);

std::filesystem::path claude_release_folder(const std::filesystem::path& profile_folder);
// Returns the release's program in the profile, or `installed` if it is identical.
std::optional<std::filesystem::path> find_claude_release(
    const std::filesystem::path& profile_folder, const std::optional<std::filesystem::path>& installed,
    std::string_view sha256);
// Downloads the release. Continues an interrupted download.
void fetch_claude_release(const std::filesystem::path& profile_folder, const std::stop_token& stop,
                          std::string_view sha256 = claude_release_digest);

void add_claude_sign_in(platform::Program& start, const std::filesystem::path& home);

}  // namespace providers

#pragma once

#include <string>
#include <vector>

#include "providers/agent_events.h"
#include "providers/agent_input.h"
#include "providers/agent_programs.h"

// What the row of Claude Code (program.cpp) takes from the files beside it.
namespace providers {

AgentProgram claude_program();

void add_claude_arguments(platform::Program& start, const AgentRun& agent, const AgentInput& input);
bool ask_less_of_claude(platform::Program& start, std::string_view failure);

// The person's own settings, skills, helpers and hooks may let Claude Code act unasked. That was said of
// their own work: with these settings, which count before theirs, and this variable an agent asks all the
// same.
Json claude_asks(const AgentRun& agent, const std::filesystem::path& home);
inline constexpr const char* claude_asks_for_own = "CLAUDE_CODE_RESTRICT_PERSONAL_CONFIG";
// The built-in tools of an agent that may not leave its folder.
std::vector<std::string> claude_tools_in_folder(store::Rights rights);
// For a session over the Agent Client Protocol, where Tavrel answers for the person.
Json claude_session_options(const AgentRun& agent, const std::filesystem::path& home);

AgentEvent read_claude_event(const Json& event, const Json& plan);

std::vector<std::string> claude_question(const std::string& model);
std::string claude_answer(std::string_view output);

// For runs without the user's own plugins, which would cost tokens in every step: what there is, and how to
// ask for it.
std::string claude_setup_note(const AgentRun& agent);
Json choose_claude_plugins(const std::vector<std::string>& names);

// The folder that it keeps for a session's background work.
void remove_claude_job(const std::filesystem::path& home, const std::string& session);

// Who is signed in, on what plan, and what is left of its limits; renews the sign-in when it has to.
Json observe_claude(const std::filesystem::path& profile_folder, const Json& account,
                    const std::stop_token& stop);
// The account with a program that can tell that. Where none is recent enough, it fails with the kind
// accounts::lacks_program, and this release is to be fetched.
inline constexpr std::string_view claude_release = "2.1.318";
extern const std::string_view claude_release_digest;
Json with_recent_claude(const std::filesystem::path& profile_folder, Json account,
                        const std::stop_token& stop);

std::filesystem::path folder_of_claude_release(const std::filesystem::path& profile_folder);
// Its program in the profile, or `installed` when it is the same.
std::optional<std::filesystem::path> find_claude_release(
    const std::filesystem::path& profile_folder, const std::optional<std::filesystem::path>& installed,
    std::string_view sha256);
// Goes on where an earlier try broke off.
void fetch_claude_release(const std::filesystem::path& profile_folder, const std::stop_token& stop,
                          std::string_view sha256 = claude_release_digest);

void bring_claude_sign_in(platform::Program& start, const std::filesystem::path& home);

}  // namespace providers

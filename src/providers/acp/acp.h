#pragma once

#include "platform/program_home.h"
#include "providers/agent_run.h"

// Agent programs that use the Agent Client Protocol (ACP): JSON-RPC messages, one per line, in which the
// program asks before it acts.
namespace providers {

AgentProgram acp_program();

// Starts the account's program and asks what it offers; see accounts::Discover.
Json discover_acp(store::Profile& profile, const Json& account, const std::stop_token& stop = {});

// Returns the account's program file if it is installed.
std::optional<std::filesystem::path> find_acp_program(const Json& account);

namespace acp {

// Returns the account whose sign-in this one borrows, null if none. Fails if it can't be borrowed.
store::Record find_sign_in_account(store::Profile& profile, const Json& account);

// Returns the program without arguments, with the sign-in that the account borrows.
platform::Program prepare(store::Profile& profile, const Json& account);

void add_arguments(platform::Program& start, const AgentRun& agent, const AgentInput& input);

Turn run_session(AgentRun& agent, const platform::Program& program, const AgentInput& input);

// Throws the failure for an agent's error response.
[[noreturn]] void throw_agent_error(const Json& error);

// Whether a program's message says that the account's usage limit is reached.
bool is_limit_message(std::string_view words);

inline constexpr const char* cannot_restrict =
    "The agent can't be held to what it may do here, so it was not given the task.";

// Whether this is Gemini CLI, which needs more settings than others to stay within its permissions.
bool is_gemini_cli(const std::filesystem::path& program);

// Returns the folder from which a program with this environment reads the user's settings.
std::filesystem::path home_of(const platform::Program& start, const platform::ProgramHome& home);

// Time limit for the response to `initialize`; some programs are downloaded first. The reason for a missing
// response remains unknown: Gemini CLI sends none while it waits for a sign-in, but may also be slow.
extern std::atomic<std::chrono::milliseconds> initialize_timeout;
inline constexpr const char* no_response = "The agent did not answer within three minutes";

Json initialize_request();
void check_version(const Json& initialized);

}  // namespace acp

}  // namespace providers

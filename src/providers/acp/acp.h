#pragma once

#include "platform/program_home.h"
#include "providers/agent_run.h"

// Agent programs that speak the Agent Client Protocol: a talk in lines of JSON-RPC, in which the program asks
// before it acts.
namespace providers {

AgentProgram acp_program();

// Starts the account's program and asks what it offers: as accounts::Discover.
Json discover_acp(store::Profile& profile, const Json& account, const std::stop_token& stop = {});

// The program file of an account, if it is installed.
std::optional<std::filesystem::path> find_acp_program(const Json& account);

namespace acp {

// The account whose sign-in this one borrows; null: none. Fails when that can't be.
store::Record lender_of(store::Profile& profile, const Json& account);

// The program, found and ready for its arguments, with the sign-in that the account borrows.
platform::Program prepare(store::Profile& profile, const Json& account);

void add_arguments(platform::Program& start, const AgentRun& agent, const AgentInput& input);

Turn talk(AgentRun& agent, const platform::Program& program, const AgentInput& input);

// The sentence for what an agent answered in place of a result.
[[noreturn]] void refuse(const Json& error);

// Whether a program says in words that the account is used up.
bool tells_limit(std::string_view words);

inline constexpr const char* not_kept =
    "The agent can't be held to what it may do here, so it was not given the task.";

// It needs more than the others to keep to its rights.
bool starts_gemini(const std::filesystem::path& program);

// Where a program that is started so finds the person's settings.
std::filesystem::path home_of(const platform::Program& start, const platform::ProgramHome& home);

// For the answer to `initialize`. Some programs are fetched first. Why there is none remains unknown: Gemini
// CLI gives none where it waits for a sign-in, and may just as well be slow.
extern std::atomic<std::chrono::milliseconds> time_to_open;
inline constexpr const char* silent = "The agent did not answer within three minutes";

Json initialize_request();
void check_version(const Json& initialized);

}  // namespace acp

}  // namespace providers

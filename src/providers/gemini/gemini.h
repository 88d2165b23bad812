#pragma once

#include <optional>
#include <string>

#include "providers/agent_events.h"
#include "providers/agent_input.h"
#include "providers/agent_programs.h"

// Functions for the row of Gemini CLI in agent_programs(), see program.cpp.
namespace providers {

AgentProgram gemini_program();

// Adds the arguments and fills the run's own home, from which Gemini CLI reads its tools, rules and sign-in.
void add_gemini_arguments(platform::Program& start, const AgentRun& agent, const AgentInput& input);
// Whether the run uses ACP, the only way in which Gemini CLI passes its questions on to the user.
bool uses_gemini_acp(const AgentRun& agent);
// Rules for every run without full permissions. In plan mode, one call of `exit_plan_mode` would allow
// everything. `web_fetch` opens any address without asking, with whatever the agent has put into it, and a
// question about it would show only its beginning. File names need a full path, because the program doesn't
// start in the agent's folder.
inline constexpr std::string_view gemini_restricted_rules = R"([[rule]]
toolName = ["exit_plan_mode", "enter_plan_mode", "web_fetch"]
decision = "deny"
priority = 999

[[rule]]
toolName = ["write_file", "replace"]
argsPattern = '"file_path":"[^/]'
decision = "deny"
denyMessage = "Name the file by its full path."
priority = 999
)";

// Rules for a session over ACP, in which Tavrel answers for the user. They also apply to what the user lets
// their own Gemini CLI do without asking.
inline constexpr std::string_view gemini_ask_rules = R"(
[[rule]]
toolName = ["run_shell_command", "write_file", "replace"]
decision = "ask_user"
priority = 998

[[rule]]
toolName = "*"
mcpName = "*"
decision = "ask_user"
priority = 998
)";

// Rules for an agent that stays in its folder, because the user may have opened other folders to Gemini CLI.
// Their low priority lets the user's prohibitions apply first.
inline constexpr std::string_view gemini_ask_to_read_rules = R"(
[[rule]]
toolName = ["read_file", "read_many_files", "list_directory", "glob", "grep_search"]
decision = "ask_user"
priority = 1
)";

// Returns rules that forbid the tool servers marked as trusted in the user's settings. Gemini CLI uses these
// without asking, whatever other rules say, and only the user's own settings can change that.
std::string deny_trusted_servers(const std::filesystem::path& home);

// Writes the policy files of a run: `rules`, rules against the tools that the user has switched off for the
// agent, and what the user and the project forbid in Gemini CLI's own files, which a run doesn't read. Each
// of these sources gets its own file, because one invalid rule makes Gemini CLI ignore a whole file.
void write_gemini_policies(const std::filesystem::path& folder, const AgentRun& agent, std::string rules);

AgentEvent read_gemini_event(const Json& event, const Json& plan);

// Returns whether there is a sign-in or a key, whose it is, and whether Google still accepts it.
Json discover_gemini(const std::filesystem::path& profile_folder, const Json& account,
                     const std::optional<std::string>& key, const std::stop_token& stop);

}  // namespace providers

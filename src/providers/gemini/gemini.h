#pragma once

#include <optional>
#include <string>

#include "providers/agent_events.h"
#include "providers/agent_input.h"
#include "providers/agent_programs.h"

// What the row of Gemini CLI (program.cpp) takes from the files beside it.
namespace providers {

AgentProgram gemini_program();

// Gemini CLI reads its tools, rules and sign-in from a home, so every run gets one of its own.
void add_gemini_arguments(platform::Program& start, const AgentRun& agent, const AgentInput& input);
// Only there it hands its questions on to the person.
bool talks_with_gemini(const AgentRun& agent);
// In plan mode one call of `exit_plan_mode` would allow everything. `web_fetch` opens any address unasked,
// with whatever the agent knows in it, and a question about it shows only its beginning. The program starts
// in another folder than the agent's, so a name without a path would lead nowhere.
inline constexpr std::string_view gemini_rules_below_full = R"([[rule]]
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

// For a talk, in which Tavrel answers for the person. What they let their own Gemini CLI do unasked is not
// for agents.
inline constexpr std::string_view gemini_asks = R"(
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

// For one that stays in its folder: the person may have opened others to their own Gemini CLI. What they
// forbid it comes first.
inline constexpr std::string_view gemini_asks_to_look = R"(
[[rule]]
toolName = ["read_file", "read_many_files", "list_directory", "glob", "grep_search"]
decision = "ask_user"
priority = 1
)";

// A tool server that the person trusts there would ask nobody, whatever the rules say, and only their own
// settings can tell the program otherwise.
std::string refuse_trusted_servers(const std::filesystem::path& home);

// Rules for what the person and their project forbid Gemini CLI in its own files, which a run doesn't see.
std::string forbidden_for_gemini(const AgentRun& agent);

AgentEvent read_gemini_event(const Json& event, const Json& plan);

// Whether there is a sign-in or a key, whose it is, and whether Google still takes it.
Json discover_gemini(const std::filesystem::path& profile_folder, const Json& account,
                     const std::optional<std::string>& key, const std::stop_token& stop);

}  // namespace providers

#pragma once

#include <filesystem>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "platform/child.h"

namespace providers {

// What the user has added to Codex for their own sessions. Runs start without it, so what one needs is handed
// over piece by piece. Names that could change the meaning of an argument are left out.
struct CodexSetup {
    std::map<std::string, Json> marketplaces;
    std::vector<std::string> plugins;  // "name@marketplace"
    std::map<std::string, Json> servers;
};
CodexSetup read_codex_setup(const std::filesystem::path& codex_home);  // never fails

// Of rules for commands, those that forbid some: a line for each.
std::string forbidding_rules(std::string_view rules);

// The part of the setup that these names ask for; nothing when they name none of it.
std::optional<CodexSetup> choose_from(const CodexSetup& setup, const std::vector<std::string>& names);

// Whether the user has told Codex there to trust one of these folders.
bool codex_trusts_any(const std::filesystem::path& codex_home, const std::set<std::string>& folders);

// All plugins that are switched on there, by their full names.
std::vector<std::string> enabled_codex_plugins(const std::filesystem::path& codex_home);

// Its marketplaces as arguments of "-c".
std::vector<std::string> codex_marketplaces(const CodexSetup& setup);

// Other users of the machine can read arguments, and the address of a tool server, its variables and headers
// may hold keys. So all that is said of the setup's servers stands in a file of the agent's home, which lasts
// as long as the run: gives its name for "--profile".
std::string write_codex_servers(const std::filesystem::path& home, const std::string& run,
                                const CodexSetup& setup);
void remove_codex_servers(const std::filesystem::path& home, std::string_view run = {});  // of all runs

// A tool server of the app or of an agent, as arguments of "-c". Its variables go through the environment
// that Codex is given.
std::vector<std::string> codex_server(const std::string& name, Json server,
                                      platform::Environment& environment);

// Which service the person uses Codex with, and how it is signed in to, as arguments of "-c". Keys go through
// the environment that Codex is given.
std::vector<std::string> codex_service(const std::filesystem::path& codex_home,
                                       platform::Environment& environment);

// Settings count for this start alone.
void add_codex_settings(platform::Program& start, const std::vector<std::string>& settings);

}  // namespace providers

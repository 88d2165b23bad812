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

// The user's additions to Codex for their own sessions. Runs start without them, so the parts that a run
// needs are passed individually. Names that could change the meaning of an argument are left out.
struct CodexSetup {
    std::map<std::string, Json> marketplaces;
    std::vector<std::string> plugins;  // "name@marketplace"
    std::map<std::string, Json> servers;
};
CodexSetup read_codex_setup(const std::filesystem::path& codex_home);  // never fails

// Returns only those command rules that forbid something, one per line.
std::string codex_deny_rules(std::string_view rules);

// Returns the part of the setup that these names ask for, nullopt if they match nothing.
std::optional<CodexSetup> select_codex_setup(const CodexSetup& setup, const std::vector<std::string>& names);

// Whether the user has told Codex to trust one of these folders.
bool codex_trusts_any(const std::filesystem::path& codex_home, const std::set<std::string>& folders);

// Returns the full names of all enabled plugins.
std::vector<std::string> enabled_codex_plugins(const std::filesystem::path& codex_home);

// Returns the setup's marketplaces as arguments of "-c".
std::vector<std::string> codex_marketplace_arguments(const CodexSetup& setup);

// Writes the setup's tool servers to a file in the agent's home and returns its name for "--profile". They
// can't be arguments, which other users of the machine can read: a server's address, variables and headers
// may contain keys. The file is to be removed after the run.
std::string write_codex_servers(const std::filesystem::path& home, const std::string& run,
                                const CodexSetup& setup);
void remove_codex_servers(const std::filesystem::path& home, std::string_view run = {});  // empty: all runs

// Returns a tool server of the app or of an agent as arguments of "-c". Its variables are passed through
// Codex's environment.
std::vector<std::string> codex_server_arguments(const std::string& name, Json server,
                                                platform::Environment& environment);

// Returns the model service that the user has set up for Codex, and how to sign in to it, as arguments of
// "-c". Keys are passed through Codex's environment.
std::vector<std::string> codex_service_arguments(const std::filesystem::path& codex_home,
                                                 platform::Environment& environment);

// Adds settings that apply only to this start.
void add_codex_settings(platform::Program& start, const std::vector<std::string>& settings);

}  // namespace providers

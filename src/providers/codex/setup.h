#pragma once

#include <filesystem>
#include <map>
#include <optional>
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

// The part of the setup that these names ask for; nothing when they name none of it.
std::optional<CodexSetup> choose_from(const CodexSetup& setup, const std::vector<std::string>& names);

// All plugins that are switched on there, by their full names.
std::vector<std::string> enabled_codex_plugins(const std::filesystem::path& codex_home);

// The marketplaces and tool servers, or one server, as arguments of "-c". Other users of the machine can read
// those, and a server's variables and headers may hold keys: they go through the environment that Codex is
// given.
std::vector<std::string> codex_overrides(const CodexSetup& setup, platform::Environment& environment);
std::vector<std::string> codex_server(const std::string& name, Json server,
                                      platform::Environment& environment);

// Settings count for this start alone.
void add_codex_settings(platform::Program& start, const std::vector<std::string>& settings);

bool is_plugin_name(std::string_view name);

}  // namespace providers

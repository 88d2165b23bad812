// Passes on the sign-in that the user has set up in Claude Code for a company's address, key or cloud,
// since runs start without the user's settings.
#include <algorithm>

#include "base/failure.h"
#include "base/json_file.h"
#include "providers/claude/claude.h"

namespace providers {

namespace {

// Adds the user's commands that fetch keys to the settings. The settings only name a variable with the
// command, because it may contain a key itself and others can read arguments.
void add_key_commands(std::string& settings, const Json& user_settings, platform::Environment& environment) {
    if (!settings.ends_with('}')) return;
    for (const char* const name :
         {"apiKeyHelper", "awsAuthRefresh", "awsCredentialExport", "gcpAuthRefresh"}) {
        const auto command = base::optional_text(user_settings, name);
        if (!command || command->empty()) continue;
        const std::string variable = std::string{"TAVREL_"} + name;
        environment[variable] = *command;
        settings.pop_back();
        settings +=
            "," + base::serialize_json(name) + ":" + base::serialize_json("eval \"$" + variable + "\"") + "}";
    }
}

}  // namespace

void add_claude_sign_in(platform::Program& start, const std::filesystem::path& home) {
    auto& arguments = start.arguments;
    if (std::ranges::count(arguments, "--setting-sources") == 0) return;  // it reads those settings itself
    const Json user_settings = base::read_json_file(home / "settings.json");
    const Json& variables = base::member(user_settings, "env");
    for (const auto& [name, value] : variables.items())
        if (variables.is_object() && value.is_string()) (*start.environment)[name] = value.get<std::string>();
    const auto settings = std::ranges::find(arguments, "--settings");
    if (settings != arguments.end() && settings + 1 != arguments.end())
        add_key_commands(settings[1], user_settings, *start.environment);
}

}  // namespace providers

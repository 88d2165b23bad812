#include <algorithm>

#include "base/json_file.h"
#include "platform/program_home.h"
#include "providers/claude/claude.h"
#include "providers/claude/plugins.h"
#include "providers/deny_rules.h"
#include "store/task_members.h"

namespace providers {

namespace {

// Replaces the user's plugins that allow tools. Claude Code loads the others itself.
void replace_plugins(Json& options, const AgentRun& agent) {
    const auto copies = agent.profile_folder() / "run-settings";
    const ClaudePlugins plugins = read_claude_plugins(std::nullopt, copies);
    options["settings"]["enabledPlugins"] = plugins.settings.at("enabledPlugins");
    for (const auto& folder : plugins.folders)
        if (folder.string().starts_with(copies.string()))
            options["plugins"].push_back({{"type", "local"}, {"path", folder.string()}});
}

}  // namespace

Json claude_ask_settings(const AgentRun& agent, const std::filesystem::path& home) {
    const Json user_settings = base::read_json_file(home / "settings.json");
    std::vector<std::string> rules = base::texts(base::member(user_settings, "permissions"), "allow");
    const std::vector<std::string> always = base::texts(agent.task(), "alwaysAllow");
    std::erase_if(rules, [&](const std::string& rule) {
        return std::ranges::count(always, rule.substr(0, rule.find('('))) > 0;
    });
    return {{"disableAllHooks", true},
            // Skills can contain commands that run when they are loaded. Claude Code can't ask about
            // them, so it refuses to load a skill with `git status`. With this setting, the agent gets the
            // skill's text without the output, and can run the command itself.
            {"disableSkillShellExecution", true},
            {"sandbox", {{"autoAllowBashIfSandboxed", false}}},
            {"permissions", {{"ask", std::move(rules)}}}};
}

std::vector<std::string> claude_tools_in_folder(store::Rights rights) {
    if (!may_change_files(rights)) return {"Read", "Glob", "Grep", "ToolSearch"};
    return {"Read", "Edit", "Write", "Glob", "Grep", "ToolSearch"};
}

Json claude_session_options(const AgentRun& agent, const std::filesystem::path& home) {
    Json options = Json::object();
    if (auto forbidden = read_deny_rules(agent, platform::claude_home); !forbidden.empty())
        options["disallowedTools"] = std::move(forbidden);
    const bool is_unrestricted = agent.rights == store::Rights::everything;
    // The project's settings could start commands.
    if (!is_unrestricted) options.update({{"settingSources", {"user"}}, {"strictMcpConfig", true}});
    // Makes the agent ask, because Tavrel can only refuse what it is asked for.
    if (!is_unrestricted || !base::texts(agent.task(), store::task::tools_off).empty())
        options["settings"] = claude_ask_settings(agent, home);
    if (may_leave_its_folder(agent.rights)) {
        if (options.contains("settings") && home == platform::claude_home.folder())
            replace_plugins(options, agent);
        return options;
    }
    options["tools"] = claude_tools_in_folder(agent.rights);
    Json& asked = options["settings"]["permissions"]["ask"];
    asked.insert(asked.end(), {"Read", "Edit", "Write"});
    return options;
}

}  // namespace providers

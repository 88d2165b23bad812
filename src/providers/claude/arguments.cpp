#include <algorithm>
#include <cstring>
#include <fmt/format.h>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/json_file.h"
#include "base/text.h"
#include "platform/folders.h"
#include "programs/autorun_paths.h"
#include "providers/agent_process.h"
#include "providers/browser_use.h"
#include "providers/claude/claude.h"
#include "providers/claude/plugins.h"
#include "providers/claude/setup.h"
#include "providers/deny_rules.h"
#include "providers/tool_servers.h"
#include "providers/user_sign_in.h"
#include "store/task_members.h"

namespace providers {

namespace {

using Names = std::vector<std::string>;

// Settings without the user's own hooks, memory, plugins and connectors, for runs that don't ask for them.
constexpr const char* bare_settings =
    R"({"disableAllHooks":true,"autoMemoryEnabled":false,"enabledPlugins":{},"disableClaudeAiConnectors":true})";

// Built-in tools that the user can switch off, by group.
const std::vector<std::pair<std::string_view, Names>>& tool_groups() {
    static const std::vector<std::pair<std::string_view, Names>> groups = {
        {"edit", {"Edit", "Write", "MultiEdit", "NotebookEdit"}},
        {"shell", {"Bash", "PowerShell", "BashOutput", "KillShell"}},
        {"web", {"WebSearch", "WebFetch"}},
        {"delegate", {"Task", "Agent"}},
        {"browser",
         {"mcp__plugin_chrome-devtools-mcp_chrome-devtools", "mcp__claude-in-chrome", "mcp__playwright"}},
    };
    return groups;
}

// Option that makes Claude Code ignore permissions and commands in the folder's settings. The folder's
// instructions, skills and prohibitions still apply. The program's help doesn't list this option.
constexpr const char* ignore_trust_option = "--ignore-persisted-trust";

bool is_folder_untrusted(const AgentRun& agent) {
    return base::flag(agent.task(), store::task::personal_setup) && may_leave_its_folder(agent.rights) &&
           (agent.rights == store::Rights::asks || !agent.may_use_folder_settings.value_or(true));
}

bool is_disabled(const Json& task, std::string_view group) {
    const Names off = base::texts(task, store::task::tools_off);
    return std::ranges::find(off, group) != off.end();
}

void append(Names& names, const Names& more) {
    names.insert(names.end(), more.begin(), more.end());
}

Names available_tools(const Json& task) {
    Names tools = {"Read",       "Glob",     "Grep",    "TodoWrite", "TaskCreate",
                   "TaskUpdate", "TaskList", "TaskGet", "ToolSearch"};
    for (const auto& [group, names] : tool_groups()) {
        if (group != "browser" && !is_disabled(task, group)) append(tools, names);
    }
    if (!is_disabled(task, "shell")) tools.push_back("TaskStop");
    if (base::flag(task, store::task::personal_setup)) tools.push_back("Skill");
    return tools;
}

Names disallowed_tools(const Json& task, const std::vector<ToolServer>& servers) {
    Names disallowed;
    for (const std::string& off : base::texts(task, store::task::tools_off)) {
        for (const auto& [group, names] : tool_groups()) {
            if (group == off) append(disallowed, names);
        }
    }
    const auto browser = std::ranges::find(servers, browser_server, &ToolServer::name);
    if (browser == servers.end()) return disallowed;
    append(disallowed, tool_groups().back().second);  // the agent uses the browser beside the chat instead
    for (const char* const tool : browser->disabled_tools)
        disallowed.push_back(fmt::format("mcp__{}__{}", browser_server, tool));
    std::ranges::sort(disallowed);
    disallowed.erase(std::unique(disallowed.begin(), disallowed.end()), disallowed.end());
    return disallowed;
}

// Returns rules against writing files that other programs run automatically. Characters with a meaning in
// rules are replaced by wildcards.
Names autorun_deny_rules(const std::filesystem::path& folder) {
    Names rules;
    for (const std::string_view name : programs::autorun_names)
        rules.push_back(fmt::format("Edit(**/{})", name));
    for (const auto& path : programs::find_autorun_paths(folder)) {
        std::string pattern = path.string();
        std::ranges::replace_if(
            pattern,
            [](char c) { return !std::isalnum(static_cast<unsigned char>(c)) && !std::strchr("./_-", c); },
            '*');
        rules.push_back(fmt::format("Edit(./{})", pattern));
    }
    return rules;
}

class Arguments {
  public:
    explicit Arguments(const AgentRun& agent) : agent_(agent), task_(agent.task()) {}

    Names build(const AgentInput& input) {
        add({"-p", "--output-format", "stream-json", "--verbose"});
        if (!agent_.session.is_persistent) add({"--no-session-persistence"});
        constexpr const char* partial_messages_option = "--include-partial-messages";
        if (agent_.purpose.answers_in_chat && supports_option(agent_.file, partial_messages_option))
            add({partial_messages_option});
        if (!may_change_files(agent_.rights)) {
            add_read_only_arguments();
        } else if (!may_leave_its_folder(agent_.rights)) {
            add_folder_arguments();
        } else {
            add_work_arguments();
        }
        add_common_arguments(input);
        return std::move(all_);
    }

  private:
    void add(const Names& more) { append(all_, more); }
    void add_list(const char* option, const Names& names) {
        if (names.empty()) return;
        all_.push_back(option);
        add(names);
    }

    void add_read_only_arguments() {
        add({"--disallowedTools", "Read(//**)"});  // keeps it from including files for "@path" in its input
        if (agent_.skills) {
            add_skill_arguments();
            return;
        }
        const bool quick = base::flag(task_, "quick");
        add({"--tools", quick ? "" : "ToolSearch", "--strict-mcp-config"});
        use_bare_settings();
        if (quick) return;
        add_tool_servers(agent_.servers);
        const Names allowed = list_tools(agent_.servers, true);
        if (!allowed.empty()) add({"--permission-prompts", "none"});
        add_list("--allowedTools", allowed);
    }

    void add_skill_arguments() {
        add({"--tools", "Skill", "--strict-mcp-config"});
        use_bare_settings();
        constexpr const char* restricted = "--restricted";
        if (supports_option(agent_.file, restricted)) add({restricted});
        add({"--permission-prompts", "none", "--plugin-dir", (agent_.skills->folder / "plugin").string()});
        add_tool_servers(agent_.servers);
        Names allowed = list_tools(agent_.servers, true);
        for (const std::string& name : agent_.skills->names)
            allowed.push_back("Skill(tavrel-reviewed:" + name + ")");
        add_list("--allowedTools", allowed);
    }

    void add_folder_arguments() {
        add({"--tools", base::join(claude_tools_in_folder(agent_.rights), ","), "--strict-mcp-config"});
        use_bare_settings();
        add_tool_servers(agent_.servers);
        add({"--permission-mode", "default", "--permission-prompts", "none"});
        Names allowed = {"Edit(./**)", "Write(./**)"};
        append(allowed, list_tools(agent_.servers, false));
        add_list("--allowedTools", allowed);
        add({"--disallowedTools", "Bash", "PowerShell", "Agent", "Task"});
        add(autorun_deny_rules(agent_.folder));
        add(read_deny_rules(agent_, platform::claude_home));
    }

    void add_work_arguments() {
        add({"--tools", base::join(available_tools(task_), ",")});
        if (base::flag(task_, store::task::personal_setup)) {
            use_user_setup();
        } else {
            add({"--strict-mcp-config"});
            use_bare_settings();
        }
        if (agent_.rights == store::Rights::everything) {
            add({"--dangerously-skip-permissions"});
            add_tool_servers(agent_.servers);
        } else {
            add_approval_arguments();
        }
        Names disallowed = disallowed_tools(task_, agent_.servers);
        append(disallowed, read_deny_rules(agent_, platform::claude_home));
        add_list("--disallowedTools", disallowed);
    }

    void add_approval_arguments() {
        std::vector<ToolServer> servers = agent_.servers;
        servers.push_back(
            {"tavrel_approvals",
             {{"command", platform::executable_path().string()},
              {"args", {"--approval-mcp", agent_.profile_folder().string(), agent_.run.id()}}}});
        add_tool_servers(servers);
        add({"--permission-mode", "default", "--permission-prompts", "host", "--permission-prompt-tool",
             "mcp__tavrel_approvals__approve"});
        Names allowed = list_tools(agent_.servers, false);
        append(allowed, base::texts(task_, "alwaysAllow"));
        add_list("--allowedTools", allowed);
    }

    void use_bare_settings() { add({"--setting-sources", "", "--settings", bare_settings}); }

    void use_user_setup() {
        const bool chosen = base::member(task_, "plugins").is_array();
        const bool asks = agent_.rights == store::Rights::asks;
        const auto copies = asks ? agent_.profile_folder() / "run-settings" : std::filesystem::path{};
        ClaudePlugins plugins =
            read_claude_plugins(chosen ? std::optional{base::texts(task_, "plugins")} : std::nullopt, copies);
        if (is_folder_untrusted(agent_)) {
            add({ignore_trust_option});
            if (agent_.may_use_folder_settings.value_or(false)) add_folder_settings(plugins.settings);
        }
        if (asks)
            plugins.settings.update(
                claude_ask_settings(agent_, agent_home(agent_.profile_folder(), agent_.account)));
        add({"--settings", settings_file(base::serialize_json(plugins.settings))});
        for (const auto& folder : plugins.folders)
            add({"--plugin-dir", folder.string()});
        if (base::text_equals(agent_.account, "profile", "default")) return;
        if (const auto own = link_claude_setup(agent_.profile_folder()))
            add({"--plugin-dir",
                 (asks ? without_allowed_tools(*own, {{"name", "my-setup"}}, copies) : *own).string()});
    }

    // Adds the folder's tool servers and environment variables, which the user has allowed.
    void add_folder_settings(Json& settings) const {
        settings["enableAllProjectMcpServers"] = true;
        settings["env"] = Json::object();
        for (const char* const name : {"settings.json", "settings.local.json"}) {
            const Json its = base::read_json_file(agent_.folder / ".claude" / name);
            if (const Json& variables = base::member(its, "env"); variables.is_object())
                settings["env"].update(variables);
        }
    }

    // Writes the settings to a file and returns its path, or the settings themselves if that fails. The file
    // is named after its content, so that equal settings share one file and the program's cache for it.
    std::string settings_file(const std::string& settings) const {
        const auto file = agent_.profile_folder() / "run-settings" /
                          ("personal-settings-" + base::sha256_hex(settings) + ".json");
        try {
            if (!std::filesystem::exists(file)) base::write_file(file, settings);
            return file.string();
        } catch (const std::exception&) {
            return settings;
        }
    }

    // Passes the tool servers in a file: other users of the machine can read command lines, and a server's
    // environment may contain keys.
    void add_tool_servers(const std::vector<ToolServer>& servers) {
        const auto file = agent_.setup_folder / "tool-servers.json";
        Json described = describe_tool_servers(servers);
        if (is_folder_untrusted(agent_) && base::text_equals(agent_.account, "profile", "default")) {
            const Json own = user_claude_servers();  // the program ignores them with that option
            for (const auto& [name, server] : own.items())
                described["mcpServers"].emplace(name, server);
        }
        base::or_fail("Invalid MCP setup", [&] { base::write_file(file, base::serialize_json(described)); });
        add({"--mcp-config", file.string()});
    }

    void add_common_arguments(const AgentInput& input) {
        const std::string_view model = base::text(task_, "model");
        if (!model.empty()) add({"--model", std::string{model}});
        const Session& session = agent_.session;
        if (session.is_persistent) add({session.resumes() ? "--resume" : "--session-id", session.id});
        if (const auto effort = effort_name(agent_.program, base::text(task_, "effort")))
            add({"--effort", std::string{*effort}});
        if (input.is_stream) add({"--input-format", "stream-json"});
        if (!input.system_prompt.empty()) {
            add({"--append-system-prompt-file", input.system_prompt.string(),
                 "--exclude-dynamic-system-prompt-sections"});
        }
    }

    const AgentRun& agent_;
    const Json& task_;
    Names all_;
};

}  // namespace

void add_claude_arguments(platform::Program& start, const AgentRun& agent, const AgentInput& input) {
    // Otherwise an account with its own sign-in would look for the user's plugins in its own folder.
    if (may_change_files(agent.rights) && base::flag(agent.task(), store::task::personal_setup)) {
        (*start.environment)["CLAUDE_CODE_PLUGIN_CACHE_DIR"] =
            (platform::claude_home.folder() / "plugins").string();
    }
    if (agent.rights == store::Rights::asks) (*start.environment)[claude_restrict_variable] = "1";
    append(start.arguments, Arguments{agent}.build(input));
    add_user_sign_in(start, agent.account);
}

bool prepare_claude_retry(platform::Program& start, std::string_view failure) {
    if (failure.starts_with(claude_restrict_variable)) {
        // Removing the variable instead would let the user's skills allow the agent to act without asking.
        constexpr const char* without_users = "--setting-sources=project,local";
        if (std::ranges::count(start.arguments, without_users) > 0) return false;
        start.arguments.push_back(without_users);
        return true;
    }
    const auto option = std::ranges::find(start.arguments, ignore_trust_option);
    if (option == start.arguments.end() || failure.find(ignore_trust_option) == failure.npos) return false;
    *option = "--setting-sources=user";  // an older version then ignores the folder's settings
    return true;
}

}  // namespace providers

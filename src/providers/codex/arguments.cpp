#include <algorithm>
#include <fmt/format.h>
#include <ranges>
#include <set>

#include "base/resolve.h"
#include "base/text.h"
#include "folders/repository.h"
#include "providers/agent_process.h"
#include "providers/browser_use.h"
#include "providers/codex/codex.h"
#include "providers/codex/permissions.h"
#include "providers/codex/setup.h"
#include "providers/user_sign_in.h"
#include "store/chats/efforts.h"
#include "store/task_members.h"

namespace providers {

namespace {

using Names = std::vector<std::string>;

constexpr const char* no_servers = "mcp_servers={}";
constexpr const char* no_project_files = "project_doc_max_bytes=0";
constexpr const char* no_skill_list = "skills.include_instructions=false";
constexpr std::string_view user_server_prefix = "user_";
constexpr const char* no_web = R"(web_search="disabled")";
constexpr const char* never_asks = R"(approval_policy="never")";
constexpr const char* system_sandbox = R"(windows.sandbox="mxc")";
constexpr const char* no_subagents = "agents.enabled=false";

class Arguments {
  public:
    Arguments(platform::Program& start, const AgentRun& agent) : start_(start), agent_(agent) {}

    void add_all(const AgentInput& input) {
        begin();
        if (may_leave_its_folder(agent_.rights)) {
            add_work_arguments();
        } else {
            add_confined_arguments();
        }
        const std::string_view model = base::text(task_, "model");
        if (!model.empty()) add({"--model", std::string{model}});
        if (const auto effort = chosen_effort())
            configure({fmt::format("model_reasoning_effort=\"{}\"", *effort)});
        for (const ToolServer& server : agent_.servers) {
            if (server.name == browser_server) {
                configure(browser_settings(server));
                continue;
            }
            Json entry = server.entry;
            entry["default_tools_approval_mode"] = "approve";  // all servers come from the app or the user
            if (server.name.starts_with(user_server_prefix)) {
                // Otherwise the model may be asked before a server is ready that takes a second to start.
                entry["required"] = true;
                entry["startup_timeout_sec"] = 30;
            }
            configure(codex_server_arguments(server.name, std::move(entry), *start_.environment));
        }
        for (const std::string& picture : input.pictures)
            add({"--image", picture});
    }

  private:
    void add(const Names& more) { start_.arguments.insert(start_.arguments.end(), more.begin(), more.end()); }
    void configure(const Names& settings) { add_codex_settings(start_, settings); }
    void disable(const Names& features) {
        for (const std::string& feature : features)
            add({"--disable", feature});
    }

    void begin() {
        const Session& session = agent_.session;
        add({"exec"});
        if (session.resumes()) add({"resume"});
        add({"--json"});
        if (!session.is_persistent) add({"--ephemeral"});
        add({"--skip-git-repo-check"});
        if (session.resumes()) add({session.id});
        add({"-"});
        // If Codex can't reach the host of its analytics, it runs on for seconds after its answer.
        configure({"analytics.enabled=false"});
    }

    // Returns the settings of the browser's server as arguments, since they contain no secrets. For an agent
    // that asks, Codex reviews its actions on pages, but not reading them.
    Names browser_settings(const ToolServer& server) const {
        const std::string start = fmt::format("mcp_servers.{}.", server.name);
        const auto member = [&](const char* name) {
            return base::serialize_json(base::member(server.entry, name));
        };
        Names off;
        for (const char* const tool : server.disabled_tools)
            off.push_back(fmt::format("'{}'", tool));
        Names settings = {start + "command=" + member("command"),
                          start + "args=" + member("args"),
                          start +
                              "env={CHROME_DEVTOOLS_MCP_NO_UPDATE_CHECKS='1',"
                              "CHROME_DEVTOOLS_MCP_NO_USAGE_STATISTICS='1'}",
                          start + "disabled_tools=[" + base::join(off, ",") + "]",
                          start + "startup_timeout_sec=45",
                          start + "required=true"};  // otherwise the model may be asked before it is ready
        if (agent_.rights == store::Rights::everything) {
            settings.push_back(start + R"(default_tools_approval_mode="approve")");
            return settings;
        }
        for (const char* const tool : server.tools)
            settings.push_back(fmt::format(R"({}tools.{}.approval_mode="approve")", start, tool));
        return settings;
    }

    // The first feature applies only to older models. Newer ones also need the setting, which has no effect
    // if the user has enabled the second feature.
    void forbid_subagents() {
        disable({"multi_agent", "multi_agent_v2"});
        configure({no_subagents});
    }

    // Sets the sandbox mode. A resumed session accepts it only as a setting.
    void use_sandbox(const std::string& mode) {
        if (agent_.session.resumes()) {
            configure({fmt::format("sandbox_mode=\"{}\"", mode)});
        } else {
            add({"--sandbox", mode});
        }
    }

    void add_work_arguments() {
        if (agent_.rights == store::Rights::everything) {
            add({"--dangerously-bypass-approvals-and-sandbox"});
        } else {
            configure(as_codex_arguments(codex_ask_permissions(agent_)));
            configure(
                {R"(approval_policy="on-request")", R"(approvals_reviewer="auto_review")", system_sandbox});
        }
        copy_codex_deny_rules(agent_);
        if (base::flag(task_, store::task::personal_setup)) {
            add_personal_setup(start_, agent_);
            if (agent_.rights == store::Rights::asks) {
                disable({"hooks"});  // they could answer for the user
                set_repository_root();
            }
            if (agent_.may_use_folder_settings) set_folder_trust(*agent_.may_use_folder_settings);
        } else {
            add({"--ignore-user-config"});
            // Rules can also allow something, so they are ignored. If everything is allowed, they can only
            // forbid.
            if (agent_.rights != store::Rights::everything) add({"--ignore-rules"});
            disable({"hooks", "plugins", "apps", "skill_mcp_dependency_install"});
            configure({no_servers, no_project_files, no_skill_list});
        }
        for (const std::string& off : base::texts(task_, store::task::tools_off)) {
            if (off == "web") configure({no_web});
            if (off == "shell") disable({"shell_tool"});
            if (off == "browser") disable({"browser_use", "in_app_browser", "computer_use"});
            if (off == "delegate") forbid_subagents();
        }
    }

    // Helps Codex find the instructions of the repository if the project is a folder in it. Codex takes the
    // nearest folder with a `.git` for the root, and its sandbox puts an empty file in place of the project's
    // missing one. The path set here leads to the root's `.git` only from the root itself. `.git/HEAD` would
    // not do: a linked work tree has a file instead of the folder.
    void set_repository_root() {
        const auto repository = folders::find_repository(agent_.folder);
        if (!repository || repository->work_tree == agent_.folder) return;
        const std::filesystem::path& root = repository->work_tree;
        const auto marker =
            std::filesystem::path{"/"}.lexically_relative(root) / root.relative_path() / ".git";
        configure({"project_root_markers=[" + base::serialize_json(marker.string()) + "]"});
    }

    // Tells Codex whether to trust the folder. It reads a folder's settings only if the folder, its
    // repository or the repository's main working tree is trusted. If told not to trust, it also ignores the
    // instructions there, so that is done only if the user has trusted one of them.
    void set_folder_trust(bool is_allowed) {
        std::set<std::string> folders{agent_.folder};
        if (const auto repository = folders::find_repository(agent_.folder))
            folders.insert({repository->work_tree, base::resolve(repository->common_git_folder / "..")});
        const auto home = agent_home(agent_.profile_folder(), agent_.account);
        if (!is_allowed && !codex_trusts_any(home, folders)) return;
        Names projects;
        for (const std::string& folder : folders)
            projects.push_back(fmt::format("{}={{trust_level=\"{}\"}}", base::serialize_json(folder),
                                           is_allowed ? "trusted" : "untrusted"));
        configure({"projects={" + base::join(projects, ",") + "}"});
    }

    void add_confined_arguments() {
        add({"--ignore-user-config", "--ignore-rules"});
        disable({"hooks", "plugins", "apps", "skill_mcp_dependency_install", "computer_use", "browser_use",
                 "in_app_browser"});
        forbid_subagents();
        configure({no_project_files, no_skill_list, no_web, no_servers, never_asks});
        if (agent_.skills) disable({"skill_search"});
        if (may_change_files(agent_.rights)) {
            configure(as_codex_arguments(codex_edit_permissions(agent_)));
            configure({system_sandbox});
            disable({"memories", "shell_tool"});
        } else if (reads_project(agent_)) {
            configure(as_codex_arguments(codex_read_permissions(agent_)));
            configure({system_sandbox});
        } else {
            use_sandbox("read-only");
            disable({"shell_tool", "memories", "view_image"});
        }
    }

    // Returns the requested effort, or the next lower one that the model supports. If the model's efforts are
    // unknown, returns the program's usual word.
    std::optional<std::string> chosen_effort() const {
        const std::string_view requested = base::text(task_, "effort");
        const auto usual = effort_name(agent_.program, requested);
        if (!usual) return std::nullopt;
        const Names offered = base::texts(base::member(agent_.account, "modelEfforts"),
                                          std::string{base::text(task_, "model")});
        const auto* const end = std::ranges::find(store::efforts, requested) + 1;
        for (const std::string_view level :
             std::ranges::subrange(std::begin(store::efforts), end) | std::views::reverse) {
            if (std::ranges::count(offered, level) > 0) return std::string{level};
        }
        return std::string{*usual};
    }

    platform::Program& start_;
    const AgentRun& agent_;
    const Json& task_ = agent_.task();
};

}  // namespace

void add_codex_arguments(platform::Program& start, const AgentRun& agent, const AgentInput& input) {
    Arguments{start, agent}.add_all(input);
    add_user_sign_in(start, agent.account);
}

// Whether Codex has failed by chance at its start, when it reads the folder from two sandboxes at once. Each
// puts an empty file wherever a protected one is missing, and may take that of the other, which is gone a
// moment later, for one of the project's.
bool is_codex_sandbox_race(std::string_view failure) {
    return failure.find("Error: thread/") != failure.npos &&
           failure.find("fs sandbox helper failed") != failure.npos;
}

bool prepare_codex_retry(platform::Program& start, std::string_view failure) {
    // Versions before 0.145 mistake the setting for the definition of a role.
    if (failure.find("expected struct AgentRoleToml") != failure.npos) {
        const auto setting = std::ranges::find(start.arguments, no_subagents);
        if (setting == start.arguments.end()) return false;
        start.arguments.erase(setting - 1, setting + 1);  // with its `-c`
        return true;
    }
    if (failure.find("required MCP servers failed to initialize") == failure.npos) return false;
    constexpr std::string_view section = "mcp_servers.", required = ".required=true";
    std::vector<std::string*> all, failed;
    for (std::string& argument : start.arguments) {
        if (!argument.starts_with(section) || !argument.ends_with(required)) continue;
        const std::string server =
            argument.substr(section.size(), argument.size() - section.size() - required.size());
        if (!server.starts_with(user_server_prefix)) continue;
        all.push_back(&argument);
        if (failure.find(server + ":") != failure.npos) failed.push_back(&argument);
    }
    for (std::string* const argument : failed.empty() ? all : failed)
        argument->replace(argument->size() - 4, 4, "false");
    return !all.empty();
}

}  // namespace providers

#include <algorithm>
#include <fmt/format.h>

#include "base/failure.h"
#include "base/files.h"
#include "base/text.h"
#include "platform/seal.h"
#include "providers/agent_process.h"
#include "providers/attached_files.h"
#include "providers/codex/codex.h"
#include "providers/codex/setup.h"
#include "store/task_members.h"

namespace providers {

namespace {

using Names = std::vector<std::string>;

constexpr const char* no_servers = "mcp_servers={}";
constexpr const char* no_project_files = "project_doc_max_bytes=0";
constexpr const char* no_skill_list = "skills.include_instructions=false";
constexpr const char* no_web = R"(web_search="disabled")";
constexpr const char* never_asks = R"(approval_policy="never")";
constexpr const char* system_sandbox = R"(windows.sandbox="mxc")";

// Reads the project's folder and the system's programs, and no file that may hold a secret. Codex starts
// itself again inside to run a command, and often lies in the user's home.
std::string reading_files(const std::filesystem::path& program) {
    return R"(permissions.quarn_readonly.filesystem={":root"="deny",":minimal"="read",)" +
           base::write_json(program.string()) +
           R"(="read",glob_scan_max_depth=8,)"
           R"(":workspace_roots"={"."="read",".env"="deny",".env.local"="deny","**/.env*"="deny",)"
           R"("**/*.pem"="deny","**/*.key"="deny",".ssh"="deny",".aws"="deny",".codex"="deny",".git"="deny"}})";
}

// Changes files in its folder and sees no others: Codex shows its model any picture that it may read.
constexpr const char* only_its_folder =
    R"(permissions.tavrel_folder.filesystem={":root"="deny",":minimal"="read",":workspace_roots"={"."="write"}})";

std::string rule(const std::filesystem::path& path, std::string_view right) {
    return fmt::format(",{}=\"{}\"", base::write_json(path.string()), right);
}

// In a closed folder Codex opens only what may be written, so what is in there is kept from that one by one.
std::string open_to_read(const std::filesystem::path& folder) {
    std::string rules = rule(folder, "write");
    for (const auto& entry : base::entries_of(folder))
        rules += rule(entry, "read");
    return rules;
}

// All that Codex's own "workspace-write" allows, less Tavrel's key and workspace: other accounts' keys lie
// there. The agent still reads what is there for it. Skills are not, for one that it adds would guide others.
std::string working_files(const AgentRun& agent) {
    std::string rules =
        rule(platform::key_file().parent_path(), "deny") + rule(agent.profile_folder(), "deny");
    if (const auto attached = attached_files_folder(agent); !attached.empty())
        rules += open_to_read(attached);
    const std::filesystem::path home = agent_home(agent.profile_folder(), agent.account);
    if (base::is_inside(home, agent.profile_folder())) {
        std::error_code error;
        if (std::filesystem::exists(home / "plugins" / "cache", error))
            rules += open_to_read(home / "plugins");
        const auto pictures = home / "generated_images";
        base::or_say("Cannot create task workspace", [&] { base::make_private_folder(pictures); });
        rules += rule(pictures, "write");
    }
    return R"(permissions.tavrel_work.filesystem={":root"="read",":workspace_roots"={"."="write"},)"
           R"(":tmpdir"="write",":slash_tmp"="write")" +
           rules + "}";
}

class Arguments {
  public:
    Arguments(platform::Program& start, const AgentRun& agent) : start_(start), agent_(agent) {}

    void add_all(const AgentInput& input) {
        begin();
        if (agent_.access == "ask" || agent_.access == "full") {
            with_all_tools();
        } else {
            confined();
        }
        const std::string_view model = base::text(task_, "model");
        if (!model.empty()) add({"--model", std::string{model}});
        if (const auto effort = chosen_effort())
            configure({fmt::format("model_reasoning_effort=\"{}\"", *effort)});
        for (const ToolServer& server : agent_.servers) {
            Json entry = server.entry;
            entry["default_tools_approval_mode"] = "approve";  // it has them from the app or the person
            configure(codex_server(server.name, std::move(entry), *start_.environment));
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
        if (!session.is_kept) add({"--ephemeral"});
        add({"--skip-git-repo-check"});
        if (session.resumes()) add({session.id});
        add({"-"});
    }

    // A session that goes on takes its sandbox as a setting only.
    void use_sandbox(const std::string& mode) {
        if (agent_.session.resumes()) {
            configure({fmt::format("sandbox_mode=\"{}\"", mode)});
        } else {
            add({"--sandbox", mode});
        }
    }

    void with_all_tools() {
        if (agent_.access == "full") {
            add({"--dangerously-bypass-approvals-and-sandbox"});
        } else {
            configure({R"(default_permissions="tavrel_work")", working_files(agent_),
                       "permissions.tavrel_work.network.enabled=false", R"(approval_policy="on-request")",
                       R"(approvals_reviewer="auto_review")", system_sandbox});
        }
        if (base::flag(task_, store::task::own_setup)) {
            add_personal_setup(start_, agent_);
        } else {
            add({"--ignore-user-config", "--ignore-rules"});
            disable({"hooks", "plugins", "apps", "skill_mcp_dependency_install"});
            configure({no_servers, no_project_files, no_skill_list});
        }
        for (const std::string& off : base::texts(task_, store::task::tools_off)) {
            if (off == "web") configure({no_web});
            if (off == "shell") disable({"shell_tool"});
            if (off == "browser") disable({"browser_use", "in_app_browser", "computer_use"});
            if (off == "delegate") disable({"multi_agent"});
        }
    }

    void confined() {
        add({"--ignore-user-config", "--ignore-rules"});
        disable({"hooks", "plugins", "apps", "skill_mcp_dependency_install", "multi_agent", "computer_use",
                 "browser_use", "in_app_browser"});
        configure({no_project_files, no_skill_list, no_web, no_servers, never_asks});
        if (agent_.skills) disable({"skill_search"});
        if (agent_.is_work) {
            configure({R"(default_permissions="tavrel_folder")", only_its_folder,
                       "permissions.tavrel_folder.network.enabled=false", system_sandbox});
            disable({"memories", "shell_tool"});
        } else if (reads_project(agent_)) {
            configure({R"(default_permissions="quarn_readonly")", reading_files(agent_.file),
                       "permissions.quarn_readonly.network.enabled=false", system_sandbox});
        } else {
            use_sandbox("read-only");
            disable({"shell_tool", "memories", "view_image"});
        }
    }

    // The model's own levels count where they are known: the wanted one, else the next below.
    std::optional<std::string> chosen_effort() const {
        const std::string_view wanted = base::text(task_, "effort");
        const auto usual = effort_word(agent_.program, wanted);
        if (!usual) return std::nullopt;
        const Names offered = base::texts(base::member(agent_.account, "modelEfforts"),
                                          std::string{base::text(task_, "model")});
        constexpr std::string_view levels[] = {"ultra", "max", "xhigh", "high", "medium", "low"};
        for (const auto* level = std::ranges::find(levels, wanted); level != std::end(levels); ++level) {
            if (std::ranges::count(offered, *level) > 0) return std::string{*level};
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
}

}  // namespace providers

#include "providers/tool_servers.h"

#include <algorithm>
#include <fmt/format.h>

#include "attachments/text.h"
#include "base/text.h"
#include "platform/program_home.h"
#include "programs/folder_cleanup.h"
#include "programs/isolation.h"
#include "providers/attached_files.h"
#include "store/records.h"
#include "store/task_members.h"
#include "tools/user_servers/servers.h"

namespace providers {

namespace {

using store::Record;
using store::Table;

constexpr std::size_t max_server_name_length = 30;
constexpr const char* copy_project = "copy_project";

std::span<const OfferToolServer> offers;

std::string database_of(const AgentRun& agent) {
    return agent.run.profile().workspace.file().string();
}

ToolServer folder_server(const std::string& folder, std::string_view original) {
    std::vector<std::string> arguments{"--work-folder-mcp", folder};
    const auto claude_home = platform::claude_home.custom_folder();
    if (original.empty()) original = folder;
    if (original != folder || claude_home) arguments.emplace_back(original);
    if (claude_home) arguments.push_back(claude_home->string());
    return make_app_server("tavrel_folder", {"list_files", "read_file", "search_files"},
                           std::move(arguments));
}

std::string server_name(std::string_view chosen) {
    std::string name = base::lower(chosen);
    for (char& c : name) {
        if (!(c >= 'a' && c <= 'z') && !(c >= '0' && c <= '9')) c = ' ';
    }
    name = base::replace_all(base::collapse_spaces(name), " ", "_").substr(0, max_server_name_length);
    return "user_" + (name.empty() ? "server" : name);
}

// Adds the servers that the user has set up for this agent.
void add_user_servers(std::vector<ToolServer>& servers, const AgentRun& agent) {
    if (!may_change_files(agent.rights)) return;
    const Record row =
        store::load_record(*agent.run.profile().workspace.lock(), Table::settings, "mcp-servers");
    if (!row) return;
    for (const Json& server : user_servers::servers_for(*row, base::text(agent.task(), "agentId"))) {
        Json entry{{"command", base::trim(base::text(server, "command"))},
                   {"args", base::array(server, "args")}};
        const Json& environment = base::member(server, "env");
        if (environment.is_object() && !environment.empty()) entry["env"] = environment;
        const std::string name = server_name(base::text(server, "name"));
        std::string unique = name;
        for (int number = 2; std::ranges::find(servers, unique, &ToolServer::name) != servers.end(); ++number)
            unique = name + "_" + std::to_string(number);
        servers.push_back({unique, std::move(entry)});
    }
}

// Keeps the policy folder until the agent has ended. Then records which files in the working folder were
// disabled (programs/folder_cleanup.h).
struct PolicyLease {
    programs::PreparedPolicy prepared;
    Run& run;

    ~PolicyLease() {
        Json& disabled_files = run.task()["switchedOff"];
        for (const std::string& path : programs::list_disabled_files(prepared.folder.path()))
            disabled_files.push_back(base::valid_utf8(path));
        if (disabled_files.is_null()) run.task().erase("switchedOff");
    }
};

}  // namespace

void set_tool_servers(std::span<const OfferToolServer> all) {
    offers = all;
}

ToolServer make_app_server(const char* name, std::vector<const char*> tools,
                           std::vector<std::string> arguments) {
    return {name,
            {{"command", platform::executable_path().string()}, {"args", std::move(arguments)}},
            std::move(tools)};
}

std::optional<ToolServer> offer_history(const AgentRun& agent) {
    if (!agent.history_scope) return std::nullopt;
    const std::string_view conversation = base::text(agent.task(), "conversationId");
    const bool is_plain = std::ranges::all_of(
        conversation, [](char c) { return std::isalnum(static_cast<unsigned char>(c)) || c == '-'; });
    return make_app_server("tavrel_history", {"search_history", "read_conversation"},
                           {"--history-mcp", database_of(agent), *agent.history_scope,
                            is_plain ? std::string{conversation} : ""});
}

// Only for agents that may not start programs by themselves.
std::optional<ToolServer> offer_work_programs(const AgentRun& agent) {
    const std::vector<std::string> allowed = base::texts(agent.task(), store::task::allowed_programs);
    const std::vector<std::string> off = base::texts(agent.task(), store::task::tools_off);
    if (agent.rights != store::Rights::files || allowed.empty() || std::ranges::count(off, "shell") > 0)
        return std::nullopt;
    const std::shared_ptr<PolicyLease> lease{
        new PolicyLease{programs::prepare_policy(agent.profile_folder(), agent.folder, allowed), agent.run}};
    return ToolServer{.name = "tavrel_work_programs",
                      .entry = programs::tool_server_entry(lease->prepared),
                      .tools = {"execute"},
                      .resources = lease};
}

// Gives access to files that the agent's program could not read otherwise.
std::optional<ToolServer> offer_work_folder(const AgentRun& agent) {
    if (may_change_files(agent.rights)) {
        if (may_leave_its_folder(agent.rights) || !agent.program.needs_file_tools) return std::nullopt;
        return folder_server(agent.folder.string(), base::text(agent.task(), store::task::work_folder));
    }
    const auto folder = base::optional_text(agent.task(), "teamFolder");
    if (!folder) return std::nullopt;
    return folder_server(*folder, "");
}

std::optional<ToolServer> offer_projects(const AgentRun& agent) {
    const Json& sources = base::member(agent.task(), store::task::sources);
    const std::string base{base::text(sources, "base")};
    std::vector<std::string> allowed = base::texts(sources, "allowed");
    // All names are passed in one argument, separated by "|".
    std::erase_if(allowed, [](const std::string& name) { return name.find_first_of("\"|'") != name.npos; });
    if (base.empty() || allowed.empty() || base::flag(agent.task(), "quick")) return std::nullopt;
    std::vector<std::string> arguments{"--projects-mcp", base, base::join(allowed, "|"),
                                       may_change_files(agent.rights) ? agent.folder.string() : "-"};
    if (const auto claude_home = platform::claude_home.custom_folder())
        arguments.push_back(claude_home->string());
    return make_app_server("tavrel_projects",
                           {"list_projects", "list_files", "read_file", "search_files", copy_project},
                           std::move(arguments));
}

std::optional<ToolServer> offer_attached_files(const AgentRun& agent) {
    const std::filesystem::path folder = attached_files_folder(agent);
    if (folder.empty()) return std::nullopt;
    return make_app_server("tavrel_files", {"list_attachments", "read_attachment"},
                           {"--files-mcp", folder.string(),
                            attachments::legacy_text_language(base::text(agent.task(), "language", "en"))});
}

std::vector<ToolServer> list_tool_servers(const AgentRun& agent) {
    std::vector<ToolServer> servers;
    if (!agent.purpose.has_tools) return servers;
    for (const OfferToolServer offer : offers) {
        if (auto server = offer(agent)) servers.push_back(std::move(*server));
    }
    add_user_servers(servers, agent);
    return servers;
}

std::vector<std::string> list_tools(const std::vector<ToolServer>& servers, bool read_only) {
    std::vector<std::string> names;
    for (const ToolServer& server : servers) {
        // The server's name without a tool allows all tools of a server that the user has added.
        if (server.name.starts_with("user_")) names.push_back("mcp__" + server.name);
        for (const std::string_view tool : server.tools) {
            if (!read_only || tool != copy_project)
                names.push_back(fmt::format("mcp__{}__{}", server.name, tool));
        }
    }
    return names;
}

Json describe_tool_servers(const std::vector<ToolServer>& servers) {
    Json described = Json::object();
    for (const ToolServer& server : servers)
        described[server.name] = server.entry;
    return {{"mcpServers", std::move(described)}};
}

}  // namespace providers

#include "mail/run_tools.h"

#include "base/failure.h"
#include "base/files.h"
#include "providers/tool_servers.h"
#include "store/records.h"
#include "store/task_members.h"
#include "tools/agents/request_folder.h"

namespace mail {

namespace {

std::optional<std::string> find_mailbox_channel(store::Connection& db, std::string_view agent) {
    const store::Record record = store::load_record(db, store::Table::agents, agent);
    if (!record) return std::nullopt;
    for (const std::string& id : base::texts(*record, "publishChannels")) {
        const store::Record channel = store::load_record(db, store::Table::settings, id);
        if (channel && base::text_equals(*channel, "platform", "email") && base::flag(*channel, "enabled"))
            return id;
    }
    return std::nullopt;
}

// Marks the run as private once it has read mail, which the tool server reports by creating this file.
class PrivateRunMarker {
  public:
    PrivateRunMarker(providers::Run& run, std::filesystem::path marker)
        : run_(run), marker_(std::move(marker)) {}
    ~PrivateRunMarker() { mark_if_read(); }
    PrivateRunMarker(const PrivateRunMarker&) = delete;
    void mark_if_read() const {
        std::error_code error;
        if (std::filesystem::exists(marker_, error) || error) run_.task()[store::task::is_private] = true;
    }

  private:
    providers::Run& run_;
    const std::filesystem::path marker_;
};

}  // namespace

std::optional<providers::ToolServer> offer_mailbox(const providers::AgentRun& agent) {
    store::Workspace& workspace = agent.run.profile().workspace;
    const auto mailbox = find_mailbox_channel(*workspace.lock(), base::text(agent.task(), "agentId"));
    if (!mailbox) return std::nullopt;
    const std::filesystem::path folder = agent_tools::request_folder(agent.profile_folder(), agent.run.id());
    base::or_fail("Cannot create task workspace", [&] { base::make_private_folder(folder); });
    const std::filesystem::path marker = folder / agent_tools::private_marker;
    providers::ToolServer server =
        providers::make_app_server("tavrel_mail", {"save_draft", "list_mail", "read_mail", "search_mail"},
                                   {"--mail-mcp", workspace.file().string(), *mailbox, marker.string()});
    const auto run_marker = std::make_shared<const PrivateRunMarker>(agent.run, marker);
    agent.run.before_each_save([known = std::weak_ptr{run_marker}] {
        if (const auto still = known.lock()) still->mark_if_read();
    });
    server.resources = run_marker;
    return server;
}

}  // namespace mail

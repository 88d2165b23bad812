#include "mail/tools_of_a_run.h"

#include "base/failure.h"
#include "base/files.h"
#include "providers/tool_servers.h"
#include "store/records.h"
#include "store/task_members.h"
#include "tools/agents/request_folder.h"

namespace mail {

namespace {

std::optional<std::string> mailbox_of(store::Connection& db, std::string_view agent) {
    const store::Record record = store::load_record(db, store::Table::agents, agent);
    if (!record) return std::nullopt;
    for (const std::string& id : base::texts(*record, "publishChannels")) {
        const store::Record channel = store::load_record(db, store::Table::settings, id);
        if (channel && base::is_text(*channel, "platform", "email") && base::flag(*channel, "enabled"))
            return id;
    }
    return std::nullopt;
}

// Marks the run as private once it has read mail, which the tool server reports by creating this file.
class Reading {
  public:
    Reading(providers::Run& run, std::filesystem::path mark) : run_(run), mark_(std::move(mark)) {}
    ~Reading() { mark_run(); }
    Reading(const Reading&) = delete;
    void mark_run() const {
        std::error_code error;
        if (std::filesystem::exists(mark_, error) || error) run_.task()[store::task::is_private] = true;
    }

  private:
    providers::Run& run_;
    const std::filesystem::path mark_;
};

}  // namespace

std::optional<providers::ToolServer> offer_mailbox(const providers::AgentRun& agent) {
    store::Workspace& workspace = agent.run.profile().workspace;
    const auto mailbox = mailbox_of(*workspace.lock(), base::text(agent.task(), "agentId"));
    if (!mailbox) return std::nullopt;
    const std::filesystem::path folder = agent_tools::request_folder(agent.profile_folder(), agent.run.id());
    base::or_say("Cannot create task workspace", [&] { base::make_private_folder(folder); });
    const std::filesystem::path mark = folder / agent_tools::private_mark;
    providers::ToolServer server =
        providers::own_server("tavrel_mail", {"save_draft", "list_mail", "read_mail", "search_mail"},
                              {"--mail-mcp", workspace.file().string(), *mailbox, mark.string()});
    const auto reading = std::make_shared<const Reading>(agent.run, mark);
    agent.run.before_each_save([known = std::weak_ptr{reading}] {
        if (const auto still = known.lock()) still->mark_run();
    });
    server.held = reading;
    return server;
}

}  // namespace mail

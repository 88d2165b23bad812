#include "agents/teams/member_task.h"

#include <fmt/format.h>

#include "agents/teams/member.h"
#include "agents/teams/options.h"
#include "agents/teams/record.h"
#include "base/failure.h"
#include "base/ids.h"
#include "base/text.h"
#include "runs/preparation.h"
#include "runs/work_settings.h"
#include "store/agent_record.h"
#include "store/chats/conversations.h"
#include "store/records.h"
#include "store/rights.h"
#include "store/settings.h"
#include "store/task_members.h"

namespace teams {

namespace {

using store::Connection;
using store::Record;
using store::Table;

std::string id_in(const Json& record, const char* failure) {
    if (const auto id = base::optional_text(record, "id")) return *id;
    throw Failure{failure};
}

std::string create_hidden_chat(Connection& db, const Json& run, const std::string& account,
                               const std::string& agent) {
    const Json& snapshot = base::member(run, "snapshot");
    const std::string id = store::create_conversation(db, account, base::text(snapshot, "projectId"), agent);
    Json header = *store::load_header(db, id);
    header["teamInternal"] = true;
    header["title"] = fmt::format("Tým: {}", base::first_characters(base::text(snapshot, "objective"), 60));
    store::save_header(db, header);
    return id;
}

// Whether the turn only requires thinking and writing, and so no tools.
bool is_light(const Turn& turn, const Tools& tools) {
    if (turn.stage == stage::planning) return true;
    return tools.groups.empty() && (turn.stage == stage::worker || !may_change_files(turn.member));
}

// Returns the member's confirmed settings. All members work in one folder, and from the user's own setup they
// only use what the plan names.
runs::Confirmed confirmed(const Json& run, const Json& member, bool is_light) {
    Json agent = base::member(member, "agent");
    agent.update({{"isolated", false}, {store::task::own_setup, false}});
    Json known = Json::object();
    for (const char* const key : {"projectContext", "environmentBindings", "connectionBindings",
                                  "tavrelSkills", "workingFolder", store::task::packages})
        known[key] = base::member(member, key);
    if (is_light) {
        agent["permission"] = store::word_of_agent(store::Rights::answers);
    } else if (may_change_files(member)) {
        known[store::task::work_folder] = base::member(base::member(run, "snapshot"), "workFolder");
    }
    return {std::move(agent), base::member(member, "account"), std::move(known)};
}

Json purpose(Connection& db, const Json& run, const Turn& turn) {
    const Json& agent = base::member(turn.member, "agent");
    return {{"teamRunId", base::member(run, "id")},
            {"teamStage", turn.stage},
            {"teamRound", base::member(run, "round")},
            {"teamBackups", base::member(turn.member, "backups")},
            {"originConversation", base::member(run, "originConversation")},
            {"projectId", base::member(base::member(run, "snapshot"), "projectId")},
            {"language", store::interface_language(db)},
            {"routingReason",
             "Explicit frozen team assignment; only the approved backup accounts, no API billing"},
            {store::task::tools_off, runs::switched_off_tools(agent)}};
}

void add_folder_to_read(runs::Request& request, const Json& run, const Turn& turn, const Tools& tools) {
    const Json& folder = base::member(base::member(run, "snapshot"), "workFolder");
    if (!may_change_files(turn.member) && tools.has("files") && folder.is_string())
        request.purpose["teamFolder"] = folder;
}

// Adds tools for pictures and videos. The lead also gets them to check such work of others.
void add_media(Connection& db, runs::Request& request, const Turn& turn, const Tools& tools) {
    if (tools.has("marketing") &&
        (turn.stage == stage::review || store::does_promotion(db, base::member(turn.member, "agent"))))
        request.purpose["mediaAgent"] = true;
}

void add_files(runs::Request& request, const Json& run, const Turn& turn, const Tools& tools) {
    if (!base::member(run, "originConversation").is_string()) return;
    if (turn.stage == stage::worker && !tools.has("attachments")) return;
    request.purpose["filesConversation"] = base::member(run, "originConversation");
    request.attached = base::member(run, "attachments");
}

runs::Approval approval(const Json& run, const Json& member, const std::string& task) {
    const bool is_work = may_change_files(member);
    return {is_work ? "Approved team work run; may change files in the work folder after a restore point"
                    : "Approved as one bounded text-only team workflow; no file changes or external actions",
            {{"taskId", task},
             {"teamRunId", base::member(run, "id")},
             {"permission", is_work ? "work" : "text-only"},
             {"scopeDigest", base::member(base::member(run, "snapshot"), "digest")}}};
}

runs::Request request_for(Connection& db, const Json& run, const Turn& turn) {
    const Json& member = turn.member;
    const std::string account = id_in(base::member(member, "account"), "Invalid account");
    const std::string agent = id_in(base::member(member, "agent"), "Invalid agent");
    const Tools tools = tools_of(run, turn.stage, member);
    const bool light = is_light(turn, tools);
    // Shown in place of the generated prompt, and determines the language.
    const std::string objective{base::text(base::member(run, "snapshot"), "objective")};
    const std::string task = base::new_uuid();
    runs::Request request{.conversation = create_hidden_chat(db, run, account, agent),
                          .agent = agent,
                          .model = std::string{base::text(member, "model")},
                          .prompt = turn.prompt,
                          .role = turn.stage == stage::review ? "review" : "planning",
                          .plugins = tools.plugins,
                          .without_tools = light,
                          .needs_browser = tools.has("browser"),
                          .chat_prompt = objective,
                          .language_text = objective,
                          .id = task,
                          .confirmed = confirmed(run, member, light),
                          .purpose = purpose(db, run, turn),
                          .approval = approval(run, member, task)};
    if (!light) {
        add_folder_to_read(request, run, turn, tools);
        add_media(db, request, turn, tools);
    }
    add_files(request, run, turn, tools);
    request.purpose.update(turn.more);
    if (turn.stage == stage::review) request.purpose["teamChannels"] = publishing_channels(run);
    return request;
}

}  // namespace

void queue_turn(Connection& db, const std::filesystem::path& profile, Json& run, Turn turn) {
    const Record agent =
        store::load_needed(db, Table::agents, base::text(base::member(turn.member, "agent"), "id"));
    if (!agent) throw Failure{"The agent no longer exists"};
    turn.member = narrowed(std::move(turn.member), *agent);
    const Json task = runs::prepare(db, profile, request_for(db, run, turn));

    if (!base::member(run, "taskIds").is_array()) throw Failure{"Invalid team task list"};
    run["taskIds"].push_back(task["id"]);
    run["activeTaskId"] = task["id"];
    run["stage"] = turn.stage;
    store::save_record(db, Table::settings, run);
}

}  // namespace teams

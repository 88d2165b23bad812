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

std::string require_id(const Json& record, const char* failure) {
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
bool needs_no_tools(const MemberTask& member_task, const Tools& tools) {
    if (member_task.stage == stage::planning) return true;
    return tools.groups.empty() &&
           (member_task.stage == stage::worker || !may_change_files(member_task.member));
}

// Returns the member's confirmed settings. All members work in one folder, and from the user's own setup they
// only use what the plan names.
runs::ConfirmedAgent confirmed_agent(const Json& run, const Json& member, bool needs_no_tools) {
    Json agent = base::member(member, "agent");
    agent.update({{"isolated", false}, {store::task::personal_setup, false}});
    Json task_members = Json::object();
    for (const char* const key : {"projectContext", "environmentBindings", "connectionBindings",
                                  "tavrelSkills", "workingFolder", store::task::skill_packages})
        task_members[key] = base::member(member, key);
    if (needs_no_tools) {
        agent["permission"] = store::agent_permission_value(store::Rights::answers);
    } else if (may_change_files(member)) {
        task_members[store::task::work_folder] = base::member(base::member(run, "snapshot"), "workFolder");
    }
    return {std::move(agent), base::member(member, "account"), std::move(task_members)};
}

Json purpose(Connection& db, const Json& run, const MemberTask& member_task) {
    const Json& agent = base::member(member_task.member, "agent");
    return {{"teamRunId", base::member(run, "id")},
            {"teamStage", member_task.stage},
            {"teamRound", base::member(run, "round")},
            {"teamBackups", base::member(member_task.member, "backups")},
            {"originConversation", base::member(run, "originConversation")},
            {"projectId", base::member(base::member(run, "snapshot"), "projectId")},
            {"language", store::interface_language(db)},
            {"routingReason",
             "Explicit frozen team assignment; only the approved backup accounts, no API billing"},
            {store::task::tools_off, runs::switched_off_tools(agent)}};
}

void add_folder_to_read(runs::Request& request, const Json& run, const MemberTask& member_task,
                        const Tools& tools) {
    const Json& folder = base::member(base::member(run, "snapshot"), "workFolder");
    if (!may_change_files(member_task.member) && tools.has("files") && folder.is_string())
        request.purpose["teamFolder"] = folder;
}

// Adds tools for pictures and videos. The lead also gets them to check such work of others.
void add_media(Connection& db, runs::Request& request, const MemberTask& member_task, const Tools& tools) {
    if (tools.has("marketing") && (member_task.stage == stage::review ||
                                   store::does_promotion(db, base::member(member_task.member, "agent"))))
        request.purpose["mediaAgent"] = true;
}

void add_files(runs::Request& request, const Json& run, const MemberTask& member_task, const Tools& tools) {
    if (!base::member(run, "originConversation").is_string()) return;
    if (member_task.stage == stage::worker && !tools.has("attachments")) return;
    request.purpose["filesConversation"] = base::member(run, "originConversation");
    request.stored_files = base::member(run, "attachments");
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

runs::Request request_for(Connection& db, const Json& run, const MemberTask& member_task) {
    const Json& member = member_task.member;
    const std::string account = require_id(base::member(member, "account"), "Invalid account");
    const std::string agent = require_id(base::member(member, "agent"), "Invalid agent");
    const Tools tools = tools_of(run, member_task.stage, member);
    const bool without_tools = needs_no_tools(member_task, tools);
    // Shown in place of the generated prompt, and determines the language.
    const std::string objective{base::text(base::member(run, "snapshot"), "objective")};
    const std::string task = base::new_uuid();
    runs::Request request{.conversation = create_hidden_chat(db, run, account, agent),
                          .agent = agent,
                          .model = std::string{base::text(member, "model")},
                          .prompt = member_task.prompt,
                          .role = member_task.stage == stage::review ? "review" : "planning",
                          .plugins = tools.plugins,
                          .without_tools = without_tools,
                          .needs_browser = tools.has("browser"),
                          .chat_prompt = objective,
                          .language_text = objective,
                          .id = task,
                          .confirmed = confirmed_agent(run, member, without_tools),
                          .purpose = purpose(db, run, member_task),
                          .approval = approval(run, member, task)};
    if (!without_tools) {
        add_folder_to_read(request, run, member_task, tools);
        add_media(db, request, member_task, tools);
    }
    add_files(request, run, member_task, tools);
    request.purpose.update(member_task.more);
    if (member_task.stage == stage::review) request.purpose["teamChannels"] = publishing_channels(run);
    return request;
}

}  // namespace

void queue_member_task(Connection& db, const std::filesystem::path& profile, Json& run,
                       MemberTask member_task) {
    const Record agent = store::load_record_strict(
        db, Table::agents, base::text(base::member(member_task.member, "agent"), "id"));
    if (!agent) throw Failure{"The agent no longer exists"};
    member_task.member = restrict_to_current_rights(std::move(member_task.member), *agent);
    const Json task = runs::prepare(db, profile, request_for(db, run, member_task));

    if (!base::member(run, "taskIds").is_array()) throw Failure{"Invalid team task list"};
    run["taskIds"].push_back(task["id"]);
    run["activeTaskId"] = task["id"];
    run["stage"] = member_task.stage;
    store::save_record(db, Table::settings, run);
}

}  // namespace teams

#include "agents/teams/member_task.h"

#include <algorithm>
#include <fmt/format.h>

#include "accounts/record.h"
#include "agents/teams/member.h"
#include "agents/teams/options.h"
#include "agents/teams/record.h"
#include "base/failure.h"
#include "base/ids.h"
#include "base/text.h"
#include "base/time.h"
#include "providers/agent_programs.h"
#include "runs/decision.h"
#include "runs/messages.h"
#include "runs/new_status.h"
#include "runs/work_settings.h"
#include "store/chats/conversations.h"
#include "store/chats/organization.h"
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
    db.run("UPDATE conversations SET payload=?2 WHERE id=?1", id, store::Blob{store::seal_payload(header)});
    return id;
}

Json new_task(Connection& db, const Json& run, const Turn& turn) {
    const Json& member = turn.member;
    const Json& snapshot = base::member(run, "snapshot");
    const std::string account = id_in(base::member(member, "account"), "Invalid account");
    const std::string agent = id_in(base::member(member, "agent"), "Invalid agent");
    const std::string chat = create_hidden_chat(db, run, account, agent);
    Json task = {
        {"id", base::new_uuid()},
        {"conversationId", chat},
        {"contextConversationId", chat},
        {"accountId", account},
        {"agentId", agent},
        {"prompt", turn.prompt},
        // What others read of the request is the person's own words, not what the program made of it.
        {"chatPrompt", base::text(snapshot, "objective")},
        {"languageText", base::text(snapshot, "objective")},
        {"language", store::interface_language(db)},
        {"projectId", base::member(snapshot, "projectId")},
        {"includeContext", false},
        {store::task::earlier_messages, Json::array()},
        {"branch", nullptr},
        {"createdAt", base::now_seconds()},
        {"output", ""},
        {"usage", nullptr},
        {"dependsOn", Json::array()},
        {store::task::account, base::member(member, "account")},
        {store::task::mode, "chat"},
        {"routeRole", turn.stage == stage::review ? stage::review : stage::planning},
        {"routingReason",
         "Explicit frozen team assignment; only the approved backup accounts, no API billing"},
        {"teamRunId", base::member(run, "id")},
        {"teamStage", turn.stage},
        {"teamRound", base::member(run, "round")},
        {"teamBackups", base::member(member, "backups")},
        {"originConversation", base::member(run, "originConversation")},
        {store::task::tools_off, runs::switched_off_tools(base::member(member, "agent"))}};
    for (const char* const key : {"model", "projectContext", store::task::packages, "environmentBindings",
                                  "connectionBindings", "workingFolder"})
        task[key] = base::member(member, key);
    const Json& effort = base::member(base::member(member, "agent"), "effort");
    task["effort"] = effort != "" && store::is_effort(effort) ? effort : Json();
    return task;
}

void let_change_files(Json& task, const Json& run, const Json& member) {
    task[store::task::mode] = "work";
    task[store::task::work_folder] = base::member(base::member(run, "snapshot"), "workFolder");
    for (const char* const key : {store::task::allowed_programs, store::task::access})
        task[key] = base::member(member, key);
}

void add_project_sources(Connection& db, Json& task) {
    const Record folders = store::load_record(db, Table::settings, "agent-folders");
    if (!folders || base::array(*folders, "allowed").empty()) return;
    task[store::task::sources] = {{"base", base::member(*folders, "base")},
                                  {"allowed", base::member(*folders, "allowed")}};
}

// Thinking and writing need no tools.
bool is_light(const Turn& turn, const Tools& tools) {
    if (turn.stage == stage::planning) return true;
    return tools.groups.empty() && (turn.stage == stage::worker || !may_change_files(turn.member));
}

void answer_without_tools(Json& task) {
    if (!accounts::method_of(task[store::task::account]).agent) return;
    for (const char* const key :
         {store::task::work_folder, store::task::allowed_programs, store::task::access, store::task::sources})
        task.erase(key);
    task[store::task::mode] = "chat";
    task["quick"] = true;
}

void add_plugins(Json& task, const std::vector<std::string>& names) {
    const auto* const program =
        providers::find_agent_program(base::text(task[store::task::account], "method"));
    if (names.empty() || !program || !program->choose_plugins) return;
    try {
        task["plugins"] = program->choose_plugins(names);
    } catch (const Failure&) {
        return;  // the lead named one that the user doesn't have
    }
    task[store::task::own_setup] = true;
    runs::add_user_instructions(task);
}

// For members that may do more than change files in the folder.
void add_open_tools(Connection& db, Json& task, const Json& agent, const Tools& tools) {
    const store::Rights rights = store::rights_of_run(task);
    if (!store::may_leave_its_folder(rights)) return;
    if (rights == store::Rights::asks) task["alwaysAllow"] = runs::always_allowed_tools(agent);
    const std::string& browser = accounts::method_of(task[store::task::account]).browser;
    const bool may_browse =
        !browser.empty() && std::ranges::count(task[store::task::tools_off], Json("browser")) == 0;
    const bool is_wanted = may_browse && tools.has("browser");
    task[store::task::browser] = is_wanted || (may_browse && browser == "needed");
    if (is_wanted) task["needsBrowser"] = true;
    task["downloadsDir"] = runs::downloads_folder(db);
    add_plugins(task, tools.plugins);
}

void add_tools(Connection& db, Json& task, const Json& run, const Turn& turn, const Tools& tools) {
    const Json& agent = base::member(turn.member, "agent");
    const Json& folder = base::member(base::member(run, "snapshot"), "workFolder");
    if (may_change_files(turn.member)) {
        if (!base::trim(base::text(agent, "testCommand")).empty())
            task["testCommand"] = base::member(agent, "testCommand");
    } else if (tools.has("files") && folder.is_string()) {
        task["teamFolder"] = folder;
    }
    add_open_tools(db, task, agent, tools);
    const std::string_view history = base::text(agent, "historyAccess");
    task[store::task::history] = history == "off"   ? Json()
                                 : history == "all" ? Json("*")
                                                    : Json(base::text(task, "projectId"));
    if (const Json& chosen = base::array(turn.member, "tavrelSkills"); !chosen.empty())
        task["tavrelSkills"] = chosen;
    // promotion: marketing kit, media
}

void add_files(Json& task, const Json& run, const Turn& turn, const Tools& tools) {
    if (!base::member(run, "originConversation").is_string()) return;
    if (turn.stage == stage::worker && !tools.has("attachments")) return;
    task["filesConversation"] = base::member(run, "originConversation");
    task["attachments"] = base::member(run, "attachments");
}

}  // namespace

void queue_turn(Connection& db, Json& run, Turn turn) {
    const Record agent =
        store::load_record(db, Table::agents, base::text(base::member(turn.member, "agent"), "id"));
    if (!agent) throw Failure{"The agent no longer exists"};
    turn.member = narrowed(std::move(turn.member), *agent);
    const Json& member = turn.member;
    const bool is_work = may_change_files(member);
    Json task = new_task(db, run, turn);
    if (is_work) let_change_files(task, run, member);
    add_project_sources(db, task);
    const Tools tools = tools_of(run, turn.stage, member);
    if (is_light(turn, tools)) {
        answer_without_tools(task);
    } else {
        add_tools(db, task, run, turn, tools);
    }
    add_files(task, run, turn, tools);
    // promotion: the team's channels, for the review
    task[store::task::messages] = runs::assemble_messages(base::member(member, "agent"), task);
    task["subscriptionSnapshot"] = accounts::read_account_observation(db, base::member(member, "account"));

    const char* const reason =
        is_work ? "Approved team work run; may change files in the work folder after a restore point"
                : "Approved as one bounded text-only team workflow; no file changes or external actions";
    const Json approval =
        runs::approve(task, {reason,
                             {{"taskId", task["id"]},
                              {"teamRunId", base::member(run, "id")},
                              {"permission", is_work ? "work" : "text-only"},
                              {"scopeDigest", base::member(base::member(run, "snapshot"), "digest")}}});
    runs::save_new_status(db, task);
    store::save_record(db, Table::approvals, approval);

    if (!base::member(run, "taskIds").is_array()) throw Failure{"Invalid team task list"};
    run["taskIds"].push_back(task["id"]);
    run["activeTaskId"] = task["id"];
    run["stage"] = turn.stage;
    store::save_record(db, Table::settings, run);
}

}  // namespace teams

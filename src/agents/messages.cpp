#include "agents/messages.h"

#include <algorithm>

#include "base/failure.h"
#include "base/localize.h"
#include "base/text.h"
#include "runs/attachments.h"
#include "runs/decision.h"
#include "runs/failure_cause.h"
#include "runs/notification.h"
#include "runs/preparation.h"
#include "runs/routing.h"
#include "store/agent_record.h"
#include "store/chats/conversations.h"
#include "store/chats/organization.h"
#include "store/records.h"
#include "store/rights.h"
#include "store/settings.h"
#include "store/task_members.h"
#include "store/task_states.h"

namespace agents {

namespace {

using store::Connection;
using store::Record;
using store::Table;

constexpr std::int64_t max_depth = 3;
constexpr std::ptrdiff_t max_active = 12;
constexpr const char* depth_limit_reached = "agents-enough";
constexpr const char* active_limit_reached = "agents-busy";

void check_active_limit(Connection& db) {
    const auto tasks = store::find_records(db, Table::tasks, {.statuses = store::blocking_task_states});
    const auto is_asked = [](const Record& task) {
        const Json& depth = base::member(*task, "askDepth");
        return depth.is_number_integer() && depth >= 1;
    };
    if (std::ranges::count_if(tasks, is_asked) >= max_active) {
        throw Failure{
            "Too many agents are already working on each other's requests; the next step is up to the user",
            active_limit_reached};
    }
}

// Whether the user has to approve the message. Keeps an agent from doing through a colleague what it may not
// do itself.
bool needs_user_approval(const Json& recipient, const Json& asking) {
    const store::Rights rights = store::rights_of_agent(recipient);
    if (rights == store::Rights::everything || rights > store::rights_of_agent(asking)) return true;
    const Json& projects = base::array(recipient, "projects");
    const bool share_a_project = std::ranges::any_of(base::array(asking, "projects"), [&](const Json& id) {
        return std::ranges::count(projects, id) > 0;
    });
    return !share_a_project && store::may_change_files(rights);
}

bool is_valid_inbox(Connection& db, std::string_view conversation, std::string_view agent,
                    std::string_view project) {
    return store::load_agent_chat_header(db, conversation, agent) &&
           base::text(*store::load_organization(db, conversation), "projectId") == project;
}

// Returns the chat in which the agent receives messages from colleagues. Creates a new one if there is none
// or the agent's project has changed.
std::string find_or_create_inbox(Connection& db, const Json& agent, const runs::Route& route) {
    const std::string id{base::text(agent, "id")};
    const std::string row_id = "agent-inbox:" + id;
    const std::string project = store::first_project(agent);
    const Record row = store::load_record(db, Table::settings, row_id);
    const std::string stored_id{row ? base::text(*row, "conversationId") : ""};
    if (!stored_id.empty() && is_valid_inbox(db, stored_id, id, project)) return stored_id;

    store::Savepoint savepoint{db, "agent_inbox"};
    const std::string new_id = store::create_conversation(db, base::text(*route.account, "id"), project, id);
    Json organization = *store::load_organization(db, new_id);
    organization["title"] = base::localize_text(store::interface_language(db), "from-colleagues");
    store::save_organization(db, new_id, organization);
    store::index_conversation(db, new_id);
    store::force_save_record(
        db, Table::settings,
        {{"id", row_id}, {"kind", "agent-inbox"}, {"agentId", id}, {"conversationId", new_id}});
    savepoint.release();
    return new_id;
}

std::string shortened(const std::string& text) {
    return text.size() <= max_text_bytes ? text : std::string{base::first_bytes(text, max_text_bytes)} + "…";
}

Json purpose_of(const Message& message) {
    Json purpose{{"askDepth", message.depth}};
    purpose[message.asking_run.empty() ? "askedBy" : "answeredBy"] = message.from;
    return purpose;
}

// Whether the agent has no more rights now than in the run that the user approved.
bool has_no_new_rights(const Json& agent, const Json& approved) {
    return store::rights_of_agent(agent) <= store::rights_of_run(approved);
}

// Account, model and effort for an agent's run.
struct RunSettings {
    std::string account;
    std::string model;
    std::string effort = {};
};
// Returns the agent's own settings for a question, where `asking` is null. An answer uses those of the run
// that asked, which the user has approved.
RunSettings settings_for_run(const Json& agent, const Record& asking) {
    const Json& chosen = asking && !base::text(*asking, "accountId").empty() ? *asking : agent;
    return {runs::preferred_account(chosen), std::string{base::text(chosen, "model")},
            std::string{asking ? base::text(*asking, "effort") : ""}};
}

runs::Request request_of(Connection& db, const Message& message, const Json& agent) {
    const Record asking = message.asking_run.empty()
                              ? nullptr
                              : store::load_record_strict(db, Table::tasks, message.asking_run);
    const RunSettings settings = settings_for_run(agent, asking);
    const runs::Route route = runs::route_account(db, "planning", settings.account, settings.model,
                                                  {store::rights_of_agent(agent), !message.files.empty()});
    const bool conversation_exists =
        !message.conversation.empty() && store::conversation_exists(db, message.conversation);
    runs::Request request{
        .conversation = conversation_exists ? message.conversation : find_or_create_inbox(db, agent, route),
        .account = settings.account,
        .agent = message.to,
        .model = settings.model,
        .prompt = shortened(message.text),
        .effort = settings.effort,
        .language_text = message.language_text,
        .purpose = purpose_of(message)};
    for (const std::filesystem::path& file : message.files)
        request.files.push_back(file.string());
    if (!message.asking_run.empty()) {
        request.include_context = true;  // without a session to resume, the agent wouldn't know its question
        if (asking && has_no_new_rights(agent, *asking)) {
            request.approval = runs::Approval{"A colleague's answer to what this agent had asked for",
                                              {{"permission", "agent-setting"}}};
        }
    }
    return request;
}

void notify_waiting_message(store::Profile& profile, const Json& task, const Json& agent,
                            bool needs_approval) {
    const std::string language = store::interface_language(*profile.workspace.lock());
    const std::string body = needs_approval
                                 ? base::localize_text(language, "waits-approval-body")
                                 : base::shorten(base::collapse_spaces(base::text(task, "prompt")), 180);
    runs::notify(
        profile,
        base::localize_text(language, "waits-approval", {std::string{base::text(agent, "name", "Agent")}}),
        body,
        {{"conversationId", base::member(task, "conversationId")},
         {"agentId", base::member(task, "agentId")}});
}

}  // namespace

void send(store::Profile& profile, runs::Queue& queue, const Message& message,
          const OnTaskSaved& on_task_saved) {
    if (message.depth > max_depth) {
        throw Failure{"The agents have exchanged enough messages; the next step is up to the user",
                      depth_limit_reached};
    }
    Record agent;
    Json task;
    bool needs_approval = false;
    {
        const auto db = profile.workspace.lock();
        check_active_limit(*db);
        agent = store::load_record_strict(*db, Table::agents, message.to);
        if (!agent) throw Failure{"The agent no longer exists"};
        if (message.asking_run.empty()) {
            const Record asking =
                store::load_record_strict(*db, Table::agents, base::text(message.from, "agentId"));
            needs_approval = needs_user_approval(*agent, asking ? *asking : Json());
        }
        runs::Request request = request_of(*db, message, *agent);
        request.starts_if_allowed = !needs_approval;
        store::Savepoint savepoint{*db, "agent_message"};
        task = runs::prepare(*db, profile.folder, request);
        on_task_saved(*db, task);
        savepoint.release();
    }
    if (!message.files.empty()) {
        task = runs::prepare_attachments(profile, std::move(task), message.files);
        if (!needs_approval) task = runs::start_if_allowed(profile, queue, task);
    }
    if (base::text_equals(task, "status", "waiting-approval"))
        notify_waiting_message(profile, task, *agent, needs_approval);
}

std::string explain_delivery_failure(std::string_view language, const Failure& failure) {
    if (failure.kind == depth_limit_reached || failure.kind == active_limit_reached)
        return base::localize_text(language, failure.kind);
    return runs::failure_text(language, runs::classify_failure(failure).kind);
}

}  // namespace agents

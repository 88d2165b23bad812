#include "runs/preparation.h"

#include <algorithm>
#include <fmt/format.h>

#include "accounts/record.h"
#include "base/failure.h"
#include "base/ids.h"
#include "base/text.h"
#include "base/time.h"
#include "runs/approval_text.h"
#include "runs/context_snapshot.h"
#include "runs/decision.h"
#include "runs/messages.h"
#include "runs/new_status.h"
#include "runs/next_account.h"
#include "runs/preparation_steps.h"
#include "runs/work_settings.h"
#include "store/chats/conversations.h"
#include "store/chats/messages.h"
#include "store/chats/organization.h"
#include "store/purposes.h"
#include "store/records.h"
#include "store/rights.h"
#include "store/task_members.h"

namespace runs {

namespace {

using store::Connection;
using store::Record;
using store::Table;

std::span<const PreparationStep> steps;

void check_request(const Request& request) {
    if (request.confirmed) return;
    constexpr std::string_view roles[] = {"planning", "review", "implementation", "fallback"};
    // The limit doesn't apply to requests that continue earlier work, and grow with it, nor to callers that
    // add to the user's text. Those have limits of their own.
    const bool has_added_text =
        request.continued || request.restarted_for_task || !request.chat_prompt.empty();
    if (base::trim(request.prompt).empty() ||
        (!has_added_text && base::count_characters(request.prompt) > 16'000))
        throw Failure{"Message must contain 1–16000 characters"};
    if (request.role && std::ranges::count(roles, *request.role) == 0) throw Failure{"Unknown routing role"};
}

bool has_files(const Request& request) {
    return !request.files.empty() || !request.stored_files.empty();
}

void check_route(const Request& request, const Route& route) {
    const Json& account = *route.account;
    const accounts::Method& method = accounts::method_of(account);
    if (request.files.size() > 20) throw Failure{"Attach at most 20 files in one message"};
    if (has_files(request) && !method.files) throw Failure{"Attachments need a Codex or Claude Code account"};
    if (!base::member(account, "id").is_string()) throw Failure{"Invalid routed account"};
    if (!base::text_equals(account, "status", "connected"))
        throw Failure{"Check and connect this account before sending", accounts::signed_out};
    if (method.model == "needed" && route.model.empty()) throw Failure{"Choose a model for this connection"};
    if (method.model == "listed" &&
        std::ranges::count(base::array(account, "models"), Json(route.model)) == 0)
        throw Failure{"Select a model discovered from this Ollama account"};
}

Record load_agent(Connection& db, const std::string& id) {
    static const Record none = std::make_shared<const Json>();
    const Record agent = id.empty() ? nullptr : store::load_record_strict(db, Table::agents, id);
    return agent ? agent : none;
}

Route find_route(Connection& db, const Request& request) {
    if (request.confirmed)
        return {std::make_shared<const Json>(request.confirmed->account), request.model, {}};
    const bool has_tools = store::purpose_of(request.purpose).has_tools;
    const store::Rights rights =
        has_tools ? store::rights_of_agent(*load_agent(db, request.agent)) : store::Rights::answers;
    Route route = route_account(db, request.role.value_or("planning"), request.account, request.model,
                                {rights, has_files(request)});
    check_route(request, route);
    return route;
}

void check_dependencies(Connection& db, const Request& request) {
    if (request.depends_on.size() > 10) throw Failure{"Too many task dependencies"};
    for (const std::string& id : request.depends_on)
        if (!store::has_record(db, Table::tasks, id)) throw Failure{"Unknown dependency"};
}

Json load_conversation(Connection& db, const Request& request) {
    if (!store::conversation_exists(db, request.conversation)) throw Failure{"Conversation not found"};
    if (!request.include_context) return store::load_conversation(db, request.conversation);
    return store::load_recent_messages(db, request.conversation, request.branch);
}

// Returns the conversation for the run's messages. An imported one is never changed: the run gets a new
// conversation that refers to it.
std::string writable_conversation(Connection& db, const Request& request, const Route& route,
                                  const Json& conversation) {
    if (!base::text_equals(base::member(conversation, "header"), "type", "imported"))
        return request.conversation;
    if (!request.include_context) {
        throw Failure{"Confirm that the selected imported branch may be sent as context to this provider"};
    }
    const std::string_view project = base::text(base::member(conversation, "organization"), "projectId");
    const std::string id =
        store::create_conversation(db, base::text(*route.account, "id"), project, request.agent);
    Json header = *store::load_header(db, id);
    const Json& end = base::member(base::member(conversation, "header"), "currentNode");
    header["follows"] = {{"conversationId", request.conversation},
                         {"title", store::shown_title(base::member(conversation, "header"),
                                                      base::member(conversation, "organization"), "")},
                         {"branch", request.branch ? Json(*request.branch) : end}};
    store::save_header(db, header);
    const Json& choice = base::member(base::member(conversation, "organization"), "chatChoice");
    if (!choice.is_null()) store::patch_organization(db, id, {{"chatChoice", choice}});
    return id;
}

Record find_agent(Connection& db, const Request& request) {
    if (request.confirmed) return std::make_shared<const Json>(request.confirmed->agent);
    return load_agent(db, request.agent);
}

Json earlier_messages(const Preparation& preparation) {
    const Request& request = preparation.request;
    if (request.messages.is_array()) return request.messages;
    if (!request.include_context) return Json::array();
    return conversation_context(preparation.db, preparation.conversation, request.branch);
}

Json interface_language(Connection& db) {
    const Record language = store::load_record(db, Table::settings, "ui-language");
    return language ? base::member(*language, "language") : Json();
}

Json new_task(const Preparation& preparation, const std::string& conversation) {
    const Request& request = preparation.request;
    const Json& account = *preparation.route.account;
    const bool reads_project = preparation.method().reads && accounts::reads_projects(account);
    const std::string_view project = preparation.project();
    Json task = {{"id", request.id.empty() ? base::new_uuid() : request.id},
                 {"conversationId", conversation},
                 {"contextConversationId", request.conversation},
                 {"accountId", account["id"]},
                 {"agentId", request.agent},
                 {"model", preparation.route.model},
                 {"prompt", request.prompt},
                 {"projectId", project.empty() ? Json() : Json(project)},
                 {"includeContext", request.include_context},
                 {store::task::earlier_messages, earlier_messages(preparation)},
                 {"branch", request.branch ? Json(*request.branch) : Json()},
                 {"createdAt", base::now_seconds()},
                 {"output", ""},
                 {"usage", nullptr},
                 {store::task::account, account},
                 {"dependsOn", request.depends_on},
                 {store::task::mode, reads_project ? "project-read" : "chat"},
                 {"routingReason", preparation.route.reason},
                 {"routeRole", request.role.value_or("planning")},
                 {"language", interface_language(preparation.db)}};
    task.update(request.purpose);
    if (request.continued) task[store::task::continued] = true;
    if (request.restarted_for_task) task[store::task::restarted_for_task] = true;
    if (!request.chat_prompt.empty()) task["chatPrompt"] = request.chat_prompt;
    if (!request.language_text.empty()) task["languageText"] = request.language_text;
    if (!request.files.empty()) task[store::task::chosen_files] = request.files;
    if (!request.stored_files.is_null()) task["attachments"] = request.stored_files;
    if (request.confirmed) task.update(request.confirmed->task_members);
    return task;
}

void apply_all_steps(Preparation& preparation) {
    if (store::purpose_of(preparation.task).has_tools) {
        for (const PreparationStep& step : steps)
            if (!preparation.request.confirmed || step.team_confirmation == TeamConfirmation::none)
                step.add(preparation);
    } else {
        preparation.task.update({{store::task::mode, "chat"}, {"quick", true}});
    }
}

// Sets the first status of the task and returns its approval record.
Json set_initial_status(Connection& db, const Request& request, Json& task) {
    const bool has_files = !request.files.empty();
    std::optional<Approval> approval = request.approval;
    if (!approval && request.starts_if_allowed) approval = automatic_approval(db, task);
    if (approval && !has_files) return approve(task, *approval);
    const Json& id = task["id"];
    task["status"] = has_files ? "preparing-attachments" : "waiting-approval";
    const std::string& reason = request.waiting_reason;
    if (!has_files && !reason.empty()) task["waitsBecause"] = reason;
    const std::string log =
        has_files        ? "Preparing attachments. No provider has run and approval is not available yet."
        : reason.empty() ? "Waiting for user approval. No provider has run."
                         : reason;
    task["logs"] = {log};
    return {{"id", id},
            {"taskId", id},
            {"status", has_files ? "preparing" : "pending"},
            {"action", approval_text(task)},
            {"accountId", task["accountId"]},
            {"createdAt", base::now_seconds()}};
}

Json prepare_task(Connection& db, const std::filesystem::path& profile, const Request& request) {
    check_request(request);
    Route route = find_route(db, request);
    Json conversation = load_conversation(db, request);
    const std::string target_conversation = writable_conversation(db, request, route, conversation);
    check_dependencies(db, request);

    Preparation preparation{
        db, profile, request, std::move(route), std::move(conversation), find_agent(db, request), {}};
    Json& task = preparation.task = new_task(preparation, target_conversation);
    apply_all_steps(preparation);
    task["subscriptionSnapshot"] = accounts::read_account_observation(db, *preparation.route.account);
    if (request.any_account) switch_if_used_up(db, task);
    // Last, since the messages depend on everything above.
    task[store::task::messages] = assemble_messages(*preparation.agent, task);

    const Json approval = set_initial_status(db, request, task);
    save_new_status(db, task);
    store::save_record(db, Table::approvals, approval);
    return std::move(task);
}

}  // namespace

void set_preparation_steps(std::span<const PreparationStep> all) {
    steps = all;
}

void apply_steps(Preparation& preparation, TeamConfirmation team_confirmation) {
    for (const PreparationStep& step : steps)
        if (step.team_confirmation == team_confirmation) step.add(preparation);
}

Json prepare(Connection& db, const std::filesystem::path& profile, const Request& request) {
    std::optional<store::Savepoint> savepoint;
    base::or_fail("Cannot prepare request", [&] { savepoint.emplace(db, "prepare_run"); });
    Json task = prepare_task(db, profile, request);
    base::or_fail("Cannot finish request preparation", [&] { savepoint->release(); });
    return task;
}

void rebuild_messages(Connection& db, Json& task) {
    if (!base::member(task, store::task::messages).is_array()) return;
    const Record agent = load_agent(db, std::string{base::text(task, "agentId")});
    task[store::task::messages] = assemble_messages(*agent, task);
}

void refresh_context(Connection& db, Json& task) {
    const std::string_view conversation = base::text(task, "conversationId");
    if (!base::flag(task, "includeContext") || !base::member(task, "branch").is_null() ||
        !base::text_equals(task, "contextConversationId", conversation))
        return;
    Json snapshot = conversation_context(db, store::load_recent_messages(db, conversation), std::nullopt);
    if (snapshot == base::member(task, store::task::earlier_messages)) return;
    task[store::task::earlier_messages] = std::move(snapshot);
    rebuild_messages(db, task);
}

}  // namespace runs

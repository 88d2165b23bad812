#include "runs/preparation.h"

#include <algorithm>
#include <fmt/format.h>

#include "accounts/record.h"
#include "base/failure.h"
#include "base/ids.h"
#include "base/text.h"
#include "base/time.h"
#include "folders/work_folder.h"
#include "memory/shared_memory.h"
#include "runs/context_snapshot.h"
#include "runs/messages.h"
#include "runs/new_status.h"
#include "runs/summary.h"
#include "runs/work_settings.h"
#include "store/conversations.h"
#include "store/messages.h"
#include "store/organization.h"
#include "store/records.h"

namespace runs {

namespace {

using store::Connection;
using store::Record;
using store::Table;

PreparationSteps from_above;

void check_request(const Request& request) {
    constexpr std::string_view roles[] = {"planning", "review", "implementation", "fallback"};
    if (base::trim(request.prompt).empty() || base::count_characters(request.prompt) > 16'000)
        throw Failure{"Message must contain 1–16000 characters"};
    if (std::ranges::count(roles, request.role) == 0) throw Failure{"Unknown routing role"};
}

void check_route(const Request& request, const Route& route) {
    const Json& account = *route.account;
    const std::string_view method = base::text(account, "method");
    if (request.attachments > 20) throw Failure{"Attach at most 20 files in one message"};
    if (request.attachments > 0 && method != "acp" && method != "claude-code" && method != "codex")
        throw Failure{"Attachments need a Codex or Claude Code account"};
    if (!base::member(account, "id").is_string()) throw Failure{"Invalid routed account"};
    if (!base::is_text(account, "status", "connected"))
        throw Failure{"Check and connect this account before sending"};
    if (method == "api" && route.model.empty()) throw Failure{"Choose a model for this connection"};
    if (method == "ollama" && std::ranges::count(base::array(account, "models"), Json(route.model)) == 0)
        throw Failure{"Select a model discovered from this Ollama account"};
}

void check_dependencies(Connection& db, const Request& request) {
    if (request.depends_on.size() > 10) throw Failure{"Too many task dependencies"};
    for (const std::string& id : request.depends_on)
        if (!store::load_record(db, Table::tasks, id)) throw Failure{"Unknown dependency"};
}

Json load_conversation(Connection& db, const Request& request) {
    if (!store::conversation_exists(db, request.conversation)) throw Failure{"Conversation not found"};
    if (!request.include_context) return store::load_conversation(db, request.conversation);
    if (request.branch) return store::load_messages(db, request.conversation);
    return store::load_recent_messages(db, request.conversation);
}

std::string_view project_of(const Json& conversation) {
    return base::text(base::member(conversation, "organization"), "projectId");
}

// An imported conversation stays as it came: the run writes into a new one.
std::string conversation_to_write(Connection& db, const Request& request, const Route& route,
                                  const Json& conversation) {
    if (!base::is_text(base::member(conversation, "header"), "type", "imported")) return request.conversation;
    if (!request.include_context) {
        throw Failure{"Confirm that the selected imported branch may be sent as context to this provider"};
    }
    return store::create_conversation(db, base::text(*route.account, "id"), project_of(conversation),
                                      request.agent);
}

Record load_agent(Connection& db, const std::string& id) {
    static const Record none = std::make_shared<const Json>();
    const Record agent = id.empty() ? nullptr : store::load_record(db, Table::agents, id);
    return agent ? agent : none;
}

Json new_task(const Preparation& preparation) {
    const Request& request = preparation.request;
    const Json& account = *preparation.route.account;
    const bool reads_project =
        preparation.method() == "codex" && base::is_text(account, "execution", "project-read");
    const std::string_view project = preparation.project();
    return {{"id", base::new_uuid()},
            {"contextConversationId", request.conversation},
            {"accountId", account["id"]},
            {"agentId", request.agent},
            {"model", preparation.route.model},
            {"prompt", request.prompt},
            {"projectId", project.empty() ? Json() : Json(project)},
            {"includeContext", request.include_context},
            {"branch", request.branch ? Json(*request.branch) : Json()},
            {"status", "waiting-approval"},
            {"createdAt", base::now_seconds()},
            {"logs", Json::array({"Waiting for user approval. No provider has run."})},
            {"output", ""},
            {"usage", nullptr},
            {"accountSnapshot", account},
            {"dependsOn", request.depends_on},
            {"executionMode", reads_project ? "project-read" : "chat"},
            {"routingReason", preparation.route.reason},
            {"routeRole", request.role}};
}

void add_project_instructions(Preparation& preparation) {
    const Record project = store::load_record(preparation.db, Table::projects, preparation.project());
    preparation.add_context("\nProject instructions: ");
    if (project) preparation.add_context(base::first_characters(base::text(*project, "instructions"), 3000));
}

void add_memory(Preparation& preparation) {
    preparation.add_context(
        memory::shared_memory(preparation.db, preparation.project(), preparation.request.prompt,
                              base::text(base::member(preparation.conversation, "header"), "id")));
}

void add_effort(Preparation& preparation) {
    const Json& effort = base::member(*preparation.agent, "effort");
    if (effort.is_string() && effort != "" && store::is_effort(effort)) preparation.task["effort"] = effort;
}

void add_history_scope(Preparation& preparation) {
    const std::string_view access = base::text(*preparation.agent, "historyAccess");
    Json& scope = preparation.task["historyScope"];
    if (access == "all") {
        scope = "*";
    } else if (access != "off") {
        scope = preparation.project();  // empty: the conversations without a project
    }
}

void add_working_folder(Preparation& preparation) {
    Json& task = preparation.task;
    const Json setting = folders::folder_setting(preparation.db, preparation.project());
    task["workingFolder"] = setting;
    if (preparation.is_work()) {
        task["workingFolderCanonical"] =
            folders::work_folder(preparation.db, preparation.project(), preparation.profile).string();
        return;
    }
    if (const auto path = base::optional_text(setting, "path")) {
        preparation.add_context(
            fmt::format("\nConfigured working-files folder: {}. This assignment does not enable filesystem "
                        "tools or editing; existing tool permissions still apply.",
                        *path));
    }
    if (base::is_text(task, "executionMode", "project-read"))
        task["workingFolderCanonical"] = folders::read_folder(setting, preparation.profile).string();
}

void add_project_sources(Preparation& preparation) {
    const Record folders = store::load_record(preparation.db, Table::settings, "agent-folders");
    if (!folders || !base::member(*folders, "base").is_string()) return;
    preparation.task["projectSources"] = {{"base", base::member(*folders, "base")},
                                          {"allowed", base::member(*folders, "allowed")}};
}

// What the conversation was about before the messages that go along.
void add_earlier_summary(Preparation& preparation) {
    const Request& request = preparation.request;
    if (!request.include_context || request.branch ||
        !base::is_text(preparation.task, "conversationId", request.conversation))
        return;
    if (const auto summary = load_summary(preparation.db, request.conversation))
        preparation.task["earlierSummary"] = *summary;
}

void add_language(Preparation& preparation) {
    const Record language = store::load_record(preparation.db, Table::settings, "ui-language");
    preparation.task["language"] = language ? base::member(*language, "language") : Json();
}

void add_messages(Preparation& preparation) {
    preparation.task["requestMessages"] = assemble_messages(*preparation.agent, preparation.task);
}

void add_subscription(Preparation& preparation) {
    preparation.task["subscriptionSnapshot"] =
        accounts::read_account_observation(preparation.db, *preparation.route.account);
}

// The order is also that of the texts in the project context.
void take_steps(Preparation& preparation) {
    const PreparationStep steps[] = {
        add_project_instructions,
        add_memory,
        from_above.business,
        from_above.history,
        add_effort,
        add_work_settings,
        add_history_scope,
        add_working_folder,
        from_above.environments,
        from_above.connections,
        from_above.skills,
        from_above.marketing,
        from_above.publishing,
        add_project_sources,
        add_earlier_summary,
        add_language,
        add_messages,  // made of all that stands above
        add_subscription,
    };
    for (const PreparationStep step : steps)
        if (step) step(preparation);
}

void save_prepared(Connection& db, Json& task, bool has_attachments) {
    if (has_attachments) {
        task["status"] = "preparing-attachments";
        task["logs"] =
            Json::array({"Preparing attachments. No provider has run and approval is not available yet."});
    }
    const Json& id = task["id"];
    save_new_status(db, task);
    store::save_record(db, Table::approvals,
                       {{"id", id},
                        {"taskId", id},
                        {"status", has_attachments ? "preparing" : "pending"},
                        {"action", approval_text(task)},
                        {"accountId", task["accountId"]},
                        {"createdAt", base::now_seconds()}});
}

Json prepare_task(Connection& db, const std::filesystem::path& profile, const Request& request) {
    check_request(request);
    Route route = route_account(db, request.role, request.account, request.model);
    check_route(request, route);
    Json conversation = load_conversation(db, request);
    const std::string written = conversation_to_write(db, request, route, conversation);
    check_dependencies(db, request);

    Preparation preparation{
        db, profile, request, std::move(route), std::move(conversation), load_agent(db, request.agent), {}};
    preparation.task = new_task(preparation);
    preparation.task["conversationId"] = written;
    preparation.task["contextSnapshot"] =
        request.include_context ? context_snapshot(preparation.conversation, request.branch) : Json::array();
    take_steps(preparation);
    save_prepared(db, preparation.task, request.attachments > 0);
    return std::move(preparation.task);
}

}  // namespace

std::string_view Preparation::project() const {
    return project_of(conversation);
}

void Preparation::add_context(std::string_view text) {
    Json& context = task["projectContext"];
    if (!context.is_string()) context = "";
    context.get_ref<std::string&>().append(text);
}

void set_preparation_steps(const PreparationSteps& steps) {
    from_above = steps;
}

Json prepare(Connection& db, const std::filesystem::path& profile, const Request& request) {
    std::optional<store::Savepoint> savepoint;
    base::or_say("Cannot prepare request", [&] { savepoint.emplace(db, "prepare_run"); });
    Json task = prepare_task(db, profile, request);
    base::or_say("Cannot finish request preparation", [&] { savepoint->release(); });
    return task;
}

void renew_messages(Connection& db, Json& task) {
    if (!base::member(task, "requestMessages").is_array()) return;
    const Record agent = load_agent(db, std::string{base::text(task, "agentId")});
    task["requestMessages"] = assemble_messages(*agent, task);
}

void renew_context(Connection& db, Json& task) {
    const std::string_view conversation = base::text(task, "conversationId");
    if (!base::flag(task, "includeContext") || !base::member(task, "branch").is_null() ||
        !base::is_text(task, "contextConversationId", conversation))
        return;
    Json snapshot = context_snapshot(store::load_recent_messages(db, conversation), std::nullopt);
    if (snapshot == base::member(task, "contextSnapshot")) return;
    task["contextSnapshot"] = std::move(snapshot);
    renew_messages(db, task);
}

}  // namespace runs

#include "agents/messages.h"

#include <algorithm>

#include "base/failure.h"
#include "base/localize.h"
#include "base/text.h"
#include "runs/attachments.h"
#include "runs/decision.h"
#include "runs/notification.h"
#include "runs/preparation.h"
#include "runs/routing.h"
#include "runs/why_failed.h"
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

constexpr std::int64_t most_depth = 3;
constexpr std::ptrdiff_t most_active = 12;
constexpr const char* exchanged_enough = "agents-enough";
constexpr const char* too_many = "agents-busy";

void check_crowd(Connection& db) {
    const auto tasks = store::find_records(db, Table::tasks, {.statuses = store::holding_task_states});
    const auto is_asked = [](const Record& task) {
        const Json& depth = base::member(*task, "askDepth");
        return depth.is_number_integer() && depth >= 1;
    };
    if (std::ranges::count_if(tasks, is_asked) >= most_active) {
        throw Failure{
            "Too many agents are already working on each other's requests; the next step is up to the user",
            too_many};
    }
}

// Whether the user has to approve the message. Keeps an agent from doing through a colleague what it may not
// do itself.
bool needs_the_person(const Json& asked, const Json& asking) {
    const store::Rights rights = store::rights_of_agent(asked);
    if (rights == store::Rights::everything || rights > store::rights_of_agent(asking)) return true;
    const Json& projects = base::array(asked, "projects");
    const bool share_a_project = std::ranges::any_of(base::array(asking, "projects"), [&](const Json& id) {
        return std::ranges::count(projects, id) > 0;
    });
    return !share_a_project && store::may_change_files(rights);
}

bool fits(Connection& db, std::string_view conversation, std::string_view agent, std::string_view project) {
    return store::load_header_of(db, conversation, agent) &&
           base::text(*store::load_organization(db, conversation), "projectId") == project;
}

// Returns the chat in which the agent receives messages from colleagues. Creates a new one if there is none
// or the agent's project has changed.
std::string inbox_of(Connection& db, const Json& agent, const runs::Route& route) {
    const std::string id{base::text(agent, "id")};
    const std::string row_id = "agent-inbox:" + id;
    const std::string project = store::first_project(agent);
    const Record row = store::load_record(db, Table::settings, row_id);
    const std::string known{row ? base::text(*row, "conversationId") : ""};
    if (!known.empty() && fits(db, known, id, project)) return known;

    store::Savepoint savepoint{db, "agent_inbox"};
    const std::string made = store::create_conversation(db, base::text(*route.account, "id"), project, id);
    Json organization = *store::load_organization(db, made);
    organization["title"] = base::localize_text(store::interface_language(db), "from-colleagues");
    store::save_organization(db, made, organization);
    store::index_conversation(db, made);
    store::save_anew(db, Table::settings,
                     {{"id", row_id}, {"kind", "agent-inbox"}, {"agentId", id}, {"conversationId", made}});
    savepoint.release();
    return made;
}

std::string shortened(const std::string& text) {
    return text.size() <= longest_text ? text : std::string{base::first_bytes(text, longest_text)} + "…";
}

Json purpose_of(const Message& message) {
    Json purpose{{"askDepth", message.depth}};
    purpose[message.answers.empty() ? "askedBy" : "answeredBy"] = message.from;
    return purpose;
}

// Whether the agent has no more rights now than in the run that the user approved.
bool is_no_wider(const Json& agent, const Json& approved) {
    return store::rights_of_agent(agent) <= store::rights_of_run(approved);
}

// Account, model and effort for an agent's run.
struct Means {
    std::string account;
    std::string model;
    std::string effort = {};
};
// Returns the agent's own settings for a question, where `asking` is null. An answer uses those of the run
// that asked, which the user has approved.
Means means_of(const Json& agent, const Record& asking) {
    const Json& chosen = asking && !base::text(*asking, "accountId").empty() ? *asking : agent;
    return {runs::wished_account(chosen), std::string{base::text(chosen, "model")},
            std::string{asking ? base::text(*asking, "effort") : ""}};
}

runs::Request request_of(Connection& db, const Message& message, const Json& agent) {
    const Record asking =
        message.answers.empty() ? nullptr : store::load_needed(db, Table::tasks, message.answers);
    const Means means = means_of(agent, asking);
    const runs::Route route = runs::route_account(db, "planning", means.account, means.model,
                                                  {store::rights_of_agent(agent), !message.files.empty()});
    const bool is_there =
        !message.conversation.empty() && store::conversation_exists(db, message.conversation);
    runs::Request request{.conversation = is_there ? message.conversation : inbox_of(db, agent, route),
                          .account = means.account,
                          .agent = message.to,
                          .model = means.model,
                          .prompt = shortened(message.text),
                          .effort = means.effort,
                          .language_text = message.language_text,
                          .purpose = purpose_of(message)};
    for (const std::filesystem::path& file : message.files)
        request.files.push_back(file.string());
    if (!message.answers.empty()) {
        request.include_context = true;  // without a session to resume, the agent wouldn't know its question
        if (asking && is_no_wider(agent, *asking)) {
            request.approval = runs::Approval{"A colleague's answer to what this agent had asked for",
                                              {{"permission", "agent-setting"}}};
        }
    }
    return request;
}

void tell_that_it_waits(store::Profile& profile, const Json& task, const Json& agent, bool by_rights) {
    const std::string language = store::interface_language(*profile.workspace.lock());
    const std::string body = by_rights ? base::localize_text(language, "waits-approval-body")
                                       : base::shorten(base::collapse(base::text(task, "prompt")), 180);
    runs::notify(
        profile,
        base::localize_text(language, "waits-approval", {std::string{base::text(agent, "name", "Agent")}}),
        body,
        {{"conversationId", base::member(task, "conversationId")},
         {"agentId", base::member(task, "agentId")}});
}

}  // namespace

void send(store::Profile& profile, runs::Queue& queue, const Message& message, const Also& also) {
    if (message.depth > most_depth) {
        throw Failure{"The agents have exchanged enough messages; the next step is up to the user",
                      exchanged_enough};
    }
    Record agent;
    Json task;
    bool by_rights = false;
    {
        const auto db = profile.workspace.lock();
        check_crowd(*db);
        agent = store::load_needed(*db, Table::agents, message.to);
        if (!agent) throw Failure{"The agent no longer exists"};
        if (message.answers.empty()) {
            const Record asking = store::load_needed(*db, Table::agents, base::text(message.from, "agentId"));
            by_rights = needs_the_person(*agent, asking ? *asking : Json());
        }
        runs::Request request = request_of(*db, message, *agent);
        request.starts_if_allowed = !by_rights;
        store::Savepoint savepoint{*db, "agent_message"};
        task = runs::prepare(*db, profile.folder, request);
        also(*db, task);
        savepoint.release();
    }
    if (!message.files.empty()) {
        task = runs::prepare_attachments(profile, std::move(task), message.files);
        if (!by_rights) task = runs::start_if_allowed(profile, queue, task);
    }
    if (base::is_text(task, "status", "waiting-approval"))
        tell_that_it_waits(profile, task, *agent, by_rights);
}

std::string explain_refusal(std::string_view language, const Failure& failure) {
    if (failure.kind == exchanged_enough || failure.kind == too_many)
        return base::localize_text(language, failure.kind);
    return runs::failure_text(language, runs::why_failed(failure).kind);
}

}  // namespace agents

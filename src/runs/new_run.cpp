#include "runs/new_run.h"

#include <algorithm>

#include "base/failure.h"
#include "base/text.h"
#include "providers/steering.h"
#include "runs/adjustments.h"
#include "runs/attachments.h"
#include "runs/continuation.h"
#include "runs/decision.h"
#include "runs/handoff.h"
#include "store/messages.h"
#include "store/purposes.h"
#include "store/records.h"
#include "store/tasks.h"

namespace runs {

namespace {

using store::Connection;
using store::Record;
using store::Table;

struct Earlier {
    Record task;  // null when it was removed
    std::string handoff;
};

// Reads the files that the earlier run changed, so before the workspace is locked for the new one.
Earlier read_earlier(store::Profile& profile, const std::string& id) {
    if (id.empty()) return {};
    const Record task = store::load_record(*profile.workspace.lock(), Table::tasks, id);
    if (!task) return {};
    if (!base::trim(base::text(*task, "handoff")).empty()) return {task, {}};  // it wrote its own
    return {task, progress_text(*task, changed_files(profile.folder, *task))};
}

void remember_language(Connection& db, const std::string& language) {
    constexpr std::string_view known[] = {"cs", "en", "de", "es", "fr", "it", "nl", "pl", "pt"};
    if (std::ranges::count(known, language) == 0) return;
    const Record row = store::load_record(db, Table::settings, "ui-language");
    if (row && base::is_text(*row, "language", language)) return;
    store::save_record(db, Table::settings,
                       {{"id", "ui-language"}, {"kind", "ui-language"}, {"language", language}});
}

// Lists show the agents in the order in which they were last written to.
void move_agent_to_front(Connection& db, const std::string& agent) {
    if (agent.empty() || !store::load_record(db, Table::agents, agent)) return;
    const Record row = store::load_record(db, Table::settings, "agent-order");
    Json order = row ? *row : Json{{"id", "agent-order"}};
    std::vector<std::string> ids = base::texts(order, "ids");
    if (!ids.empty() && ids.front() == agent) return;
    std::erase(ids, agent);
    ids.insert(ids.begin(), agent);
    order["ids"] = ids;
    store::save_record(db, Table::settings, order);
}

bool may_act_alone(const Record& agent) {
    return agent && (base::is_text(*agent, "permission", "full") || base::flag(*agent, "autoApprove"));
}

Record find_running_chat(Connection& db, const Request& request) {
    const std::vector<Record> running = store::find_records(
        db, Table::tasks,
        {.statuses = {"running"}, .conversation = request.conversation, .agent = request.agent});
    const bool any_account = request.account.empty() || request.account == "auto";
    const auto found = std::find_if(running.rbegin(), running.rend(), [&](const Record& task) {
        return (any_account || base::is_text(*task, "accountId", request.account)) &&
               store::purpose_of(*task).is_chat;
    });
    return found == running.rend() ? nullptr : *found;
}

// The task that took the message; null when it has to run by itself.
Json steer(Connection& db, const NewRun& run) {
    const Request& request = run.request;
    if (!run.attachments.empty() || request.branch || run.has_role || !request.depends_on.empty() ||
        request.conversation.empty() || base::trim(request.prompt).empty() ||
        !may_act_alone(store::load_record(db, Table::agents, request.agent)))
        return nullptr;
    const Record running = find_running_chat(db, request);
    if (!running) return nullptr;
    // The agent acts on nothing that the conversation could not take.
    store::Savepoint savepoint{db, "steering"};
    store::append_message(
        db, request.conversation, "user", request.prompt,
        {{"followUpOf", base::member(*running, "id")}, {"accountId", base::member(*running, "accountId")}});
    if (!providers::steer(base::text(*running, "id"), request.prompt)) return nullptr;
    savepoint.release();
    Json task = store::summarize_task(*running);
    task["steered"] = true;
    return task;
}

bool is_new_conversation(Connection& db, const Json& task) {
    const std::string_view conversation = base::text(task, "conversationId");
    return conversation.empty() || store::count_messages(db, conversation) == 0;
}

Json prepare_with_choices(Connection& db, const std::filesystem::path& folder, const NewRun& run,
                          const Earlier& earlier) {
    const Json prepared = prepare(db, folder, run.request);
    Json task = prepared;
    if (!run.effort.empty()) set_effort(task, run.effort);
    if (run.quick && is_new_conversation(db, task)) answer_without_tools(task);
    if (!run.plugins.empty()) choose_plugins(db, task, run.plugins);
    if (run.for_task) task["switchedForTask"] = true;
    if (run.continued) task["continued"] = true;
    if (task != prepared) {
        renew_messages(db, task);
        save_waiting(db, task);
    }
    if (run.continue_from.empty()) return task;
    if (!earlier.task) throw Failure{"The request to continue was removed"};
    continue_earlier(db, task, *earlier.task, earlier.handoff);
    return task;
}

}  // namespace

Json create_run(store::Profile& profile, Queue& queue, const NewRun& run) {
    const Earlier earlier = read_earlier(profile, run.continue_from);
    Json task;
    {
        const auto db = profile.workspace.lock();
        store::Savepoint savepoint{*db, "create_run"};
        remember_language(*db, run.language);
        if (!run.has_role && !run.continued && run.request.depends_on.empty())
            move_agent_to_front(*db, run.request.agent);
        task = steer(*db, run);
        if (task.is_null()) task = prepare_with_choices(*db, profile.folder, run, earlier);
        savepoint.release();
    }
    if (base::flag(task, "steered")) return task;
    const Paths files{run.attachments.begin(), run.attachments.end()};
    return start_if_allowed(profile, queue, prepare_attachments(profile, std::move(task), files));
}

}  // namespace runs

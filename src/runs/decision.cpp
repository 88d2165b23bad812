#include "runs/decision.h"

#include "base/failure.h"
#include "base/time.h"
#include "runs/new_status.h"
#include "store/purposes.h"
#include "store/records.h"

namespace runs {

namespace {

using store::Connection;
using store::Record;
using store::Table;

void save_decision(Connection& db, const Json& task, const char* status, const char* permission) {
    std::optional<store::Savepoint> savepoint;
    base::or_say("Cannot save task decision", [&] { savepoint.emplace(db, "run_decision"); });
    store::save_record(db, Table::tasks, task);
    store::save_record(db, Table::approvals,
                       {{"id", base::text(task, "id")},
                        {"status", status},
                        {"at", base::now_seconds()},
                        {"permission", permission}});
    base::or_say("Cannot finish task decision", [&] { savepoint->release(); });
}

// Why the request may start by itself; nothing when the user has to be asked.
const char* reason_to_start(Connection& db, const Json& task) {
    const std::string_view agent_id = base::text(task, "agentId");
    if (agent_id.empty()) {
        const bool answer_only =
            base::is_text(task, "executionMode", "chat") && store::purpose_of(task).starts_unasked;
        return answer_only ? "A message without an agent: an answer only, started without a separate approval"
                           : nullptr;
    }
    const Record agent = store::load_record(db, Table::agents, agent_id);
    if (!agent) return nullptr;
    if (base::is_text(*agent, "permission", "full"))
        return "Full auto agent: started without a separate approval";
    return base::flag(*agent, "autoApprove") ? "Agent set to start without approval" : nullptr;
}

void cancel_waiting(Connection& db, Json task) {
    store::Savepoint savepoint{db, "run_cancel"};
    if (base::is_text(task, "status", "preparing-attachments")) {
        if (const Record approval = store::load_record(db, Table::approvals, base::text(task, "id"))) {
            Json rejected = *approval;
            rejected["status"] = "rejected";
            store::save_record(db, Table::approvals, rejected);
        }
    }
    task["status"] = "cancelled";
    save_new_status(db, task);
    savepoint.release();
}

}  // namespace

Json decide(store::Profile& profile, Queue& queue, std::string_view task_id, bool approve) {
    Json task;
    {
        const auto db = profile.workspace.lock();
        const Record stored = store::load_record(*db, Table::tasks, task_id);
        if (!stored) throw Failure{"Task not found"};
        task = *stored;
        if (!base::is_text(task, "status", "waiting-approval"))
            throw Failure{"Task has already been decided"};
        if (approve && !base::member(task, "requestMessages").is_array()) {
            throw Failure{
                "This older request has no frozen context preview. Request a retry with new approval."};
        }
        task["status"] = approve ? "queued" : "rejected";
        task["logs"] = {approve ? "Approved by user; queued for read-only execution"
                                : "Rejected by user; no provider executed"};
        save_decision(*db, task, approve ? "approved" : "rejected", "read-only");
    }
    queue.start_next();
    return task;
}

Json start_if_allowed(store::Profile& profile, Queue& queue, const Json& request) {
    if (!base::is_text(request, "status", "waiting-approval")) {
        throw Failure{"The request is not ready for approval"};
    }
    const auto id = base::optional_text(request, "id");
    if (!id) throw Failure{"Invalid request"};
    Json task;
    {
        const auto db = profile.workspace.lock();
        const Record stored = store::load_record(*db, Table::tasks, *id);
        if (!stored) throw Failure{"The request was removed"};
        task = *stored;
        if (!base::is_text(task, "status", "waiting-approval")) return task;
        const char* const reason = reason_to_start(*db, task);
        if (!reason) return task;
        task["status"] = "queued";
        task["logs"] = {reason};
        save_decision(*db, task, "approved", "agent-setting");
    }
    queue.start_next();
    return task;
}

void cancel(store::Profile& profile, Queue& queue, std::string_view task_id, std::string_view reason) {
    {
        const auto db = profile.workspace.lock();
        if (profile.active.stop(run_key(task_id), std::string{reason})) return;
        const Record task = store::load_record(*db, Table::tasks, task_id);
        const std::string_view status = task ? base::text(*task, "status") : std::string_view{};
        if (status != "preparing-attachments" && status != "queued") {
            throw Failure{"This task is not running or queued"};
        }
        cancel_waiting(*db, *task);
    }
    profile.events("quarn:task-progress", {{"id", task_id}, {"status", "cancelled"}});
    queue.start_next();  // others may have waited behind it
}

}  // namespace runs

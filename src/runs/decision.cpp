#include "runs/decision.h"

#include "base/failure.h"
#include "base/time.h"
#include "runs/after_run.h"
#include "runs/attachments.h"
#include "runs/new_status.h"
#include "store/purposes.h"
#include "store/records.h"
#include "store/rights.h"
#include "store/task_members.h"

namespace runs {

namespace {

using store::Connection;
using store::Record;
using store::Table;

Json decision_record(const Json& task, const char* status) {
    return {{"id", base::member(task, "id")},
            {"status", status},
            {"at", base::now_seconds()},
            {"permission", "read-only"}};
}

void save_decision(Connection& db, const Json& task, const Json& approval) {
    std::optional<store::Savepoint> savepoint;
    base::or_fail("Cannot save task decision", [&] { savepoint.emplace(db, "run_decision"); });
    store::save_record(db, Table::tasks, task);
    store::save_record(db, Table::approvals, approval);
    base::or_fail("Cannot finish task decision", [&] { savepoint->release(); });
}

Json cancel_waiting(Connection& db, const std::filesystem::path& profile, Json task) {
    store::Savepoint savepoint{db, "run_cancel"};
    if (base::text_equals(task, "status", "preparing-attachments")) {
        if (const Record approval = store::load_record(db, Table::approvals, base::text(task, "id"))) {
            Json rejected = *approval;
            rejected["status"] = "rejected";
            store::save_record(db, Table::approvals, rejected);
        }
    }
    task["status"] = "cancelled";
    save_new_status(db, task);
    savepoint.release();
    try {
        move_files_from_chat(profile, task);
        store::save_record(db, Table::tasks, task);
    } catch (const Failure&) {
        // The task is cancelled even if its files can't be moved back.
    }
    return task;
}

}  // namespace

const char* automatic_start_reason(const Json& agent) {
    if (store::rights_of_agent(agent) == store::Rights::everything)
        return "Full auto agent: started without a separate approval";
    return base::flag(agent, "autoApprove") ? "Agent set to start without approval" : nullptr;
}

std::optional<Approval> automatic_approval(Connection& db, const Json& task) {
    const auto by_setting = [](const char* reason) {
        return Approval{reason, {{"permission", "agent-setting"}}};
    };
    const std::string_view agent_id = base::text(task, "agentId");
    if (agent_id.empty()) {
        if (!store::only_answers(task) || !store::purpose_of(task).starts_without_approval)
            return std::nullopt;
        return by_setting("A message without an agent: an answer only, started without a separate approval");
    }
    const Record agent = store::load_record(db, Table::agents, agent_id);
    const char* const start_reason = agent ? automatic_start_reason(*agent) : nullptr;
    return start_reason ? std::optional{by_setting(start_reason)} : std::nullopt;
}

Json approve(Json& task, const Approval& approval) {
    task["status"] = "queued";
    task["logs"] = {approval.reason};
    Json record = decision_record(task, "approved");
    record.update(approval.record);
    return record;
}

Json decide(store::Profile& profile, Queue& queue, std::string_view task_id, bool approve,
            const std::function<void(const Json& task)>& check) {
    Json task;
    {
        const auto db = profile.workspace.lock();
        const Record stored = store::load_record_strict(*db, Table::tasks, task_id);
        if (!stored) throw Failure{"Task not found"};
        task = *stored;
        if (!base::text_equals(task, "status", "waiting-approval"))
            throw Failure{"Task has already been decided"};
        if (check) check(task);
        if (approve && !base::member(task, store::task::messages).is_array()) {
            throw Failure{
                "This older request has no frozen context preview. Request a retry with new approval."};
        }
        if (approve) move_files_to_chat(profile.folder, task);
        task["status"] = approve ? "queued" : "rejected";
        task["logs"] = {approve ? "Approved by user; queued for read-only execution"
                                : "Rejected by user; no provider executed"};
        save_decision(*db, task, decision_record(task, approve ? "approved" : "rejected"));
    }
    if (!approve) execute_steps_without_run({profile, queue, task});
    queue.start_next();
    return task;
}

Json start_if_allowed(store::Profile& profile, Queue& queue, const Json& request) {
    if (!base::text_equals(request, "status", "waiting-approval")) {
        throw Failure{"The request is not ready for approval"};
    }
    const auto id = base::optional_text(request, "id");
    if (!id) throw Failure{"Invalid request"};
    Json task;
    {
        const auto db = profile.workspace.lock();
        const Record stored = store::load_record_strict(*db, Table::tasks, *id);
        if (!stored) throw Failure{"The request was removed"};
        task = *stored;
        const bool is_waiting = base::text_equals(task, "status", "waiting-approval");
        if (const auto approval = is_waiting ? automatic_approval(*db, task) : std::nullopt) {
            move_files_to_chat(profile.folder, task);
            const Json record = approve(task, *approval);
            save_decision(*db, task, record);
        }
    }
    queue.start_next();  // others may have waited for this task
    return task;
}

void cancel(store::Profile& profile, Queue& queue, std::string_view task_id, std::string_view reason) {
    Json cancelled;
    {
        const auto db = profile.workspace.lock();
        if (profile.active.stop(run_key(task_id), std::string{reason})) return;
        const Record task = store::load_record_strict(*db, Table::tasks, task_id);
        const std::string_view status = task ? base::text(*task, "status") : std::string_view{};
        if (status != "preparing-attachments" && status != "queued") {
            throw Failure{"This task is not running or queued"};
        }
        cancelled = cancel_waiting(*db, profile.folder, *task);
    }
    execute_steps_without_run({profile, queue, cancelled});
    profile.events("quarn:task-progress", {{"id", task_id}, {"status", "cancelled"}});
    queue.start_next();  // others may have waited for this task
}

}  // namespace runs

#include "runs/background_task.h"

#include "accounts/models.h"
#include "base/time.h"
#include "providers/agent_programs.h"
#include "store/records.h"

namespace runs {

void queue_approved(store::Connection& db, Json task, std::string_view reason, const Json& approval) {
    task["status"] = "queued";
    task["logs"] = {reason};
    Json approved = {{"id", base::member(task, "id")},
                     {"status", "approved"},
                     {"at", base::now_seconds()},
                     {"permission", "read-only"}};
    approved.update(approval);
    store::save_record(db, store::Table::approvals, approved);
    store::save_record(db, store::Table::tasks, task);
}

std::string economy_model(const Json& account) {
    const auto* const program = providers::find_agent_program(base::text(account, "method"));
    if (!program) return {};
    if (!program->economy_model.empty()) return std::string{program->economy_model};
    return accounts::quick_model(base::member(account, "models"));
}

}  // namespace runs

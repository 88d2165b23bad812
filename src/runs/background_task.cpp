#include "runs/background_task.h"

#include "accounts/models.h"
#include "base/time.h"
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
    const std::string_view method = base::text(account, "method");
    if (method == "gemini-cli") return "flash";
    if (method == "claude-code") return "haiku";
    return method == "codex" ? accounts::quick_model(base::member(account, "models")) : "";
}

}  // namespace runs

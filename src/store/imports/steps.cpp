#include "store/imports/steps.h"

#include <algorithm>

#include "base/failure.h"
#include "store/chats/conversations.h"
#include "store/disk_space.h"

namespace store {

namespace {

constexpr std::uintmax_t max_log_bytes = 32 << 20;  // a checkpoint runs before it grows further
constexpr auto max_step_time = std::chrono::milliseconds{4};
constexpr auto max_uncontended_step_time = std::chrono::milliseconds{20};

Workspace::Guard lock_when_disk_is_ready(Workspace& workspace) {
    workspace.wait_for_disk();
    return workspace.lock();
}

std::optional<std::string> next_staged(Connection& db, std::string_view job) {
    Rows rows = db.query("SELECT id FROM staged WHERE job_id=?1 LIMIT 1", job);
    if (!rows.next()) return std::nullopt;
    return rows.text_copy(0);
}

// Returns false if there is more to remove.
bool remove_messages(Connection& db, std::string_view conversation) {
    constexpr int batch_size = 100;
    if (conversation_exists(db, conversation)) return true;
    db.run(
        "DELETE FROM messages WHERE rowid IN(SELECT rowid FROM messages WHERE conversation_id=?1 LIMIT ?2)",
        conversation, batch_size);
    if (db.changed_rows() == batch_size) return false;
    db.run("DELETE FROM source_records WHERE conversation_id=?1", conversation);
    return true;
}

// Returns false when nothing is left.
bool clear_some(Workspace& workspace, std::string_view job) {
    ImportStep step{workspace};
    std::optional<std::string> id = next_staged(*step, job);
    for (; id && !step.is_time_up(); id = next_staged(*step, job)) {
        if (remove_messages(*step, *id) && remove_messages(*step, temporary_conversation_id(*id)))
            (*step).run("DELETE FROM staged WHERE job_id=?1 AND id=?2", job, *id);
    }
    step.commit();
    return id.has_value();
}

void clear_import(Workspace& workspace, std::string_view job, const std::stop_token& stop = {}) {
    while (!stop.stop_requested() && clear_some(workspace, job)) {
    }
}

}  // namespace

std::string temporary_conversation_id(std::string_view conversation) {
    return "importing:" + std::string{conversation};
}

ImportStep::ImportStep(Workspace& workspace)
    : workspace_(workspace),
      guard_(lock_when_disk_is_ready(workspace)),
      begin_(Clock::now()),
      relaxed_checks_(*guard_),
      savepoint_(*guard_, "import_step") {}

bool ImportStep::is_time_up() const {
    const auto time = Clock::now() - begin_;
    return time > max_step_time && (time > max_uncontended_step_time || workspace_.has_waiters());
}

ImportStep::RelaxedChecks::RelaxedChecks(Connection& db) : db_(db) {
    db.run_script("PRAGMA foreign_keys=OFF; PRAGMA synchronous=NORMAL;");
}

ImportStep::RelaxedChecks::~RelaxedChecks() {
    sqlite3_exec(db_.handle(), "PRAGMA foreign_keys=ON; PRAGMA synchronous=FULL;", nullptr, nullptr, nullptr);
}

void require_import_space(const Workspace& workspace, std::size_t bytes) {
    const auto size_of = [](const std::string& file) -> std::uintmax_t {
        std::error_code error;
        const std::uintmax_t size = std::filesystem::file_size(file, error);
        return error ? 0 : size;
    };
    // The log still has to be copied into the file. Removed rows are overwritten and also pass through the
    // log, whose space can't be reused while a connection reads it.
    const std::string file = workspace.file();
    const std::uintmax_t log = size_of(file + "-wal");
    const std::uintmax_t removal_bytes = std::max(log, std::min(size_of(file) + log, max_log_bytes));
    if (!has_disk_space(file, 2 * bytes + log + removal_bytes))  // for the log and for the file
        throw Failure{disk_full_failure};
}

void clear_import_or_retry_later(Workspace& workspace, std::string_view job) {
    try {
        clear_import(workspace, job);
    } catch (const Failure&) {
        workspace.lock()->cached<AbandonedImports>().jobs.emplace_back(job);
    }
}

void collect_abandoned_imports(Connection& db) {
    auto& jobs = db.cached<AbandonedImports>().jobs;
    Rows rows = db.query("SELECT DISTINCT job_id FROM main.staged");
    while (rows.next())
        jobs.push_back(rows.text_copy(0));
}

void clear_abandoned_imports(Workspace& workspace, const std::stop_token& stop) {
    while (!stop.stop_requested()) {
        std::string job;
        {
            auto db = workspace.lock();
            const auto& jobs = db->cached<AbandonedImports>().jobs;
            if (jobs.empty()) return;
            job = jobs.back();
        }
        clear_import(workspace, job, stop);
        if (stop.stop_requested()) return;
        auto db = workspace.lock();
        std::erase(db->cached<AbandonedImports>().jobs, job);
    }
}

}  // namespace store

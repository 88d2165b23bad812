#include "store/imports/steps.h"

#include <algorithm>

#include "base/failure.h"
#include "store/chats/conversations.h"
#include "store/disk_room.h"

namespace store {

namespace {

constexpr std::uintmax_t longest_log = 32 << 20;  // a checkpoint runs before it grows further
constexpr auto longest_step = std::chrono::milliseconds{4};
constexpr auto longest_step_alone = std::chrono::milliseconds{20};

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
bool take_back(Connection& db, std::string_view place) {
    constexpr int most = 100;
    if (conversation_exists(db, place)) return true;
    db.run(
        "DELETE FROM messages WHERE rowid IN(SELECT rowid FROM messages WHERE conversation_id=?1 LIMIT ?2)",
        place, most);
    if (db.changed_rows() == most) return false;
    db.run("DELETE FROM source_records WHERE conversation_id=?1", place);
    return true;
}

// Returns false when nothing is left.
bool clear_some(Workspace& workspace, std::string_view job) {
    ImportStep step{workspace};
    std::optional<std::string> id = next_staged(*step, job);
    for (; id && !step.is_long(); id = next_staged(*step, job)) {
        if (take_back(*step, *id) && take_back(*step, waiting_place(*id)))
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

std::string waiting_place(std::string_view conversation) {
    return "importing:" + std::string{conversation};
}

ImportStep::ImportStep(Workspace& workspace)
    : workspace_(workspace),
      guard_(lock_when_disk_is_ready(workspace)),
      begin_(Clock::now()),
      rules_(*guard_),
      savepoint_(*guard_, "import_step") {}

bool ImportStep::is_long() const {
    const auto time = Clock::now() - begin_;
    return time > longest_step && (time > longest_step_alone || workspace_.is_wanted());
}

ImportStep::LooseRules::LooseRules(Connection& db) : db_(db) {
    db.script("PRAGMA foreign_keys=OFF; PRAGMA synchronous=NORMAL;");
}

ImportStep::LooseRules::~LooseRules() {
    sqlite3_exec(db_.handle(), "PRAGMA foreign_keys=ON; PRAGMA synchronous=FULL;", nullptr, nullptr, nullptr);
}

void refuse_full_disk(const Workspace& workspace, std::size_t bytes) {
    const auto size_of = [](const std::string& file) -> std::uintmax_t {
        std::error_code error;
        const std::uintmax_t size = std::filesystem::file_size(file, error);
        return error ? 0 : size;
    };
    // The log still has to be copied into the file. Removed rows are overwritten and also pass through the
    // log, whose space can't be reused while a connection reads it.
    const std::string file = workspace.file();
    const std::uintmax_t log = size_of(file + "-wal");
    const std::uintmax_t taken_back = std::max(log, std::min(size_of(file) + log, longest_log));
    if (!has_room(file, 2 * bytes + log + taken_back))  // for the log and for the file
        throw Failure{disk_is_full};
}

void clear_import_or_later(Workspace& workspace, std::string_view job) {
    try {
        clear_import(workspace, job);
    } catch (const Failure&) {
        workspace.lock()->derived<AbandonedImports>().jobs.emplace_back(job);
    }
}

void note_abandoned_imports(Connection& db) {
    auto& jobs = db.derived<AbandonedImports>().jobs;
    Rows rows = db.query("SELECT DISTINCT job_id FROM main.staged");
    while (rows.next())
        jobs.push_back(rows.text_copy(0));
}

void clear_abandoned_imports(Workspace& workspace, const std::stop_token& stop) {
    while (!stop.stop_requested()) {
        std::string job;
        {
            auto db = workspace.lock();
            const auto& jobs = db->derived<AbandonedImports>().jobs;
            if (jobs.empty()) return;
            job = jobs.back();
        }
        clear_import(workspace, job, stop);
        if (stop.stop_requested()) return;
        auto db = workspace.lock();
        std::erase(db->derived<AbandonedImports>().jobs, job);
    }
}

}  // namespace store

#include "store/health/restore.h"

#include <sys/stat.h>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/time.h"
#include "store/chats/search.h"
#include "store/health/adapt_copy.h"
#include "store/health/backup_reader.h"
#include "store/health/copies.h"
#include "store/health/database_files.h"
#include "store/online_copy.h"
#include "store/records.h"
#include "store/settings.h"

namespace health {

namespace {

namespace fs = std::filesystem;
using store::Connection;

constexpr const char* not_complete = "Restore did not complete; safety backup retained";

// Copies the backup and checks it again, for file systems on which others can't be kept from writing to it.
std::unique_ptr<TemporaryFile> private_copy(const fs::path& copy, const std::string& filename,
                                            std::string_view token) {
    auto private_file = unfinished_sibling(copy);
    fs::copy_file(copy, private_file->path(), fs::copy_options::overwrite_existing);
    private_file->close();
    if (!base::text_equals(validate_backup(private_file->path(), filename), "token", token))
        throw Failure{"Backup changed after preview. Preview it again before restoring."};
    return private_file;
}

void refuse_other_file(const BackupLease& lease, const fs::path& copy) {
    struct stat leased {};
    struct stat current {};
    if (::fstat(lease.file(), &leased) != 0 || ::stat(copy.c_str(), &current) != 0 ||
        leased.st_ino != current.st_ino || leased.st_dev != current.st_dev)
        throw Failure{"Backup changed after preview. Preview it again before restoring."};
}

// Prepares the new contents in a temporary copy, so that a failure leaves the workspace as it was.
std::unique_ptr<TemporaryFile> adapted_copy(const fs::path& copy, const BackupLease& lease,
                                            Connection& current) {
    const fs::path profile = current.file().parent_path();
    const BackupReader backup{copy};
    refuse_other_file(lease, copy);
    require_disk_space(writable_backups_folder(backups_folder(profile)), size_of(*backup));
    auto adapted = base::or_fail(not_complete, [&] {
        auto file = unfinished_copy(profile);
        Connection db{file->path(), Connection::read_write};
        store::copy_contents(*backup, db, [&] { lease.check(); });
        db.run_script("PRAGMA journal_mode=DELETE");
        lease.check();
        return file;
    });
    try {
        adapt_copy(adapted->path(), &current);
    } catch (const Failure& failure) {
        throw Failure{"The restore could not be finished (" + std::string{failure.what()} +
                      "); your data was put back as it was before."};
    }
    return adapted;
}

void replace_contents(Connection& db, const fs::path& adapted) {
    const BackupReader contents{adapted};
    require_disk_space(db.file().parent_path(), size_of(*contents));  // everything passes through the log
    try {
        store::copy_contents(
            *contents, db, [] {},
            {.begin = "Cannot start atomic restore; safety backup retained", .copy = not_complete});
    } catch (const Failure&) {
        checkpoint_log(db);  // frees the disk space of the log
        throw;
    }
    db.clear_caches();
    store::index_all_later(db);
}

void restore_preferences(Connection& db, store::LocalState* state, Json& report) {
    const store::Record row = store::load_record(db, store::Table::settings, "local-preferences");
    const Json values = row ? base::member(*row, "values") : base::member({}, "");
    report["preferencesRestored"] = 0;
    report["preferencesFailed"] = Json::array();
    if (!values.is_object() || !state) return;
    try {
        report["preferencesFailed"] = state->restore(values);
    } catch (const Failure&) {
        report["preferencesFailed"] = {"*"};
    }
    if (report["preferencesFailed"].empty()) report["preferencesRestored"] = values.size();
}

}  // namespace

Json restore_backup(Connection& db, store::LocalState* state, PreviewCache& previews,
                    const std::string& filename, std::string_view token) {
    const fs::path profile = db.file().parent_path();
    const fs::path copy = find_backup(profile, filename);
    const BackupLease lease{copy};
    if (!base::text_equals(previews.preview(profile, filename), "token", token))
        throw Failure{"Backup changed after preview. Preview it again before restoring."};
    store::back_up_local_state(db);
    const fs::path safety_copy = make_safety_copy(db.file(), {copy});
    if (lease.is_enforced()) {
        replace_contents(db, adapted_copy(copy, lease, db)->path());
    } else {
        const auto private_file = private_copy(copy, filename, token);
        replace_contents(db,
                         adapted_copy(private_file->path(), BackupLease{private_file->path()}, db)->path());
    }
    Json report{{"restored", true},
                {"filename", filename},
                {"safetyBackup", safety_copy.string()},
                {"at", base::now_seconds()},
                {"connectionsNeedCheck", true}};
    restore_preferences(db, state, report);
    return report;
}

}  // namespace health

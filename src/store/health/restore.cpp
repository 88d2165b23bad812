#include "store/health/restore.h"

#include <sys/stat.h>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/time.h"
#include "store/chats/search.h"
#include "store/health/backup_reader.h"
#include "store/health/copies.h"
#include "store/health/database_files.h"
#include "store/health/fixups.h"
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
    auto own = unfinished_beside(copy);
    fs::copy_file(copy, own->path(), fs::copy_options::overwrite_existing);
    own->close();
    if (!base::is_text(validate_backup(own->path(), filename), "token", token))
        throw Failure{"Backup changed after preview. Preview it again before restoring."};
    return own;
}

void refuse_other_file(const Hold& hold, const fs::path& copy) {
    struct stat held {};
    struct stat named {};
    if (::fstat(hold.file(), &held) != 0 || ::stat(copy.c_str(), &named) != 0 ||
        held.st_ino != named.st_ino || held.st_dev != named.st_dev)
        throw Failure{"Backup changed after preview. Preview it again before restoring."};
}

// Prepares the new contents in a temporary copy, so that a failure leaves the workspace as it was.
std::unique_ptr<TemporaryFile> settled_copy(const fs::path& copy, const Hold& hold, Connection& today) {
    const fs::path profile = today.file().parent_path();
    const BackupReader backup{copy};
    refuse_other_file(hold, copy);
    need_room(place_for_copies(folder_of_copies(profile)), size_of(*backup));
    auto settled = base::or_say(not_complete, [&] {
        auto file = unfinished_copy(profile);
        Connection db{file->path(), Connection::read_write};
        store::copy_contents(*backup, db, [&] { hold.check(); });
        db.script("PRAGMA journal_mode=DELETE");
        hold.check();
        return file;
    });
    try {
        settle_copy(settled->path(), &today);
    } catch (const Failure& failure) {
        throw Failure{"The restore could not be finished (" + std::string{failure.what()} +
                      "); your data was put back as it was before."};
    }
    return settled;
}

void replace_contents(Connection& db, const fs::path& settled) {
    const BackupReader contents{settled};
    need_room(db.file().parent_path(), size_of(*contents));  // everything passes through the log
    try {
        store::copy_contents(
            *contents, db, [] {},
            {.begin = "Cannot start atomic restore; safety backup retained", .copy = not_complete});
    } catch (const Failure&) {
        fold_log_into_file(db);  // frees the disk space of the log
        throw;
    }
    db.forget_derived();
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

Json restore_backup(Connection& db, store::LocalState* state, Previews& previews, const std::string& filename,
                    std::string_view token) {
    const fs::path profile = db.file().parent_path();
    const fs::path copy = find_backup(profile, filename);
    const Hold hold{copy};
    if (!base::is_text(previews.preview(profile, filename), "token", token))
        throw Failure{"Backup changed after preview. Preview it again before restoring."};
    store::keep_local_state(db);
    const fs::path safety_copy = make_safety_copy(db.file(), {copy});
    if (hold.is_certain()) {
        replace_contents(db, settled_copy(copy, hold, db)->path());
    } else {
        const auto own = private_copy(copy, filename, token);
        replace_contents(db, settled_copy(own->path(), Hold{own->path()}, db)->path());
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

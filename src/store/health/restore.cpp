#include "store/health/restore.h"

#include <sys/stat.h>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/time.h"
#include "store/health/backup_reader.h"
#include "store/health/copies.h"
#include "store/health/fixups.h"
#include "store/online_copy.h"
#include "store/records.h"
#include "store/search.h"
#include "store/settings.h"

namespace health {

namespace {

namespace fs = std::filesystem;
using store::Connection;

void forget_replaced_contents(Connection& db) {
    db.forget_derived();
    store::index_all_later(db);
}

void settle(Connection& db) {
    store::Savepoint savepoint{db, "finish_restore"};
    settle_restored_records(db);
    savepoint.release();
}

void put_previous_data_back(Connection& db, const fs::path& safety_copy, const std::string& reason) {
    try {
        const BackupReader previous{safety_copy};
        store::copy_contents(*previous, db);
        forget_replaced_contents(db);
    } catch (const std::exception&) {
        db.forget_derived();
        throw Failure{"The restore stopped half-way (" + reason + "). Restore the safety copy " +
                      safety_copy.filename().string() + " from Backups."};
    }
    throw Failure{"The restore could not be finished (" + reason +
                  "); your data was put back as it was before."};
}

// Where nobody can be kept from writing the copy, what is restored is a copy of it that was checked again.
std::unique_ptr<TemporaryFile> private_copy(const fs::path& copy, const std::string& filename,
                                            std::string_view token) {
    auto own = std::make_unique<TemporaryFile>(fs::temp_directory_path() /
                                               ("tavrel-" + base::new_uuid() + copy.extension().string()));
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

void replace_contents(Connection& db, const fs::path& copy, const Hold& hold) {
    const BackupReader backup{copy};
    refuse_other_file(hold, copy);
    try {
        // The last step of all is the one that counts, so that a change until then is noticed.
        store::copy_contents(*backup, db, [&] { hold.check(); });
    } catch (const Failure&) {
        throw Failure{"Restore did not complete; safety backup retained"};
    }
    forget_replaced_contents(db);
}

void restore_preferences(Connection& db, store::LocalState* state, Json& report) {
    const store::Record row = store::load_record(db, store::Table::settings, "local-preferences");
    const Json& values = row ? base::member(*row, "values") : base::member({}, "");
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
        replace_contents(db, copy, hold);
    } else {
        const auto own = private_copy(copy, filename, token);
        replace_contents(db, own->path(), Hold{own->path()});
    }
    try {
        settle(db);
    } catch (const Failure& failure) {
        put_previous_data_back(db, safety_copy, failure.what());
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

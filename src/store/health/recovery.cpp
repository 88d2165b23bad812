#include "store/health/recovery.h"

#include <fcntl.h>
#include <unistd.h>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/time.h"
#include "platform/seal.h"
#include "store/health/backup_reader.h"
#include "store/health/database_files.h"
#include "store/health/fixups.h"
#include "store/health/profile_files.h"
#include "store/health/rebuild.h"
#include "store/online_copy.h"
#include "store/record_index.h"
#include "store/schema.h"
#include "store/search.h"

namespace health {

namespace {

namespace fs = std::filesystem;
using store::Connection;

constexpr const char* state_file = "quarn-v1.sqlite3";

void remove_old(const fs::path& file, const char* refusal) {
    std::error_code error;
    fs::remove(file, error);
    if (error) throw Failure{refusal};
}

void remove_old_copy(const fs::path& profile) {
    remove_old(profile / manifest_file, "Cannot retire old repair manifest");
    for (const char* const suffix : {"", "-journal", "-wal", "-shm"})
        remove_old(with_suffix(profile / repaired_file, suffix), "Cannot prepare a fresh recovery copy");
}

void prepare(Connection& backup, const fs::path& copy) {
    Connection db = base::or_say("Cannot create recovery copy", [&] {
        return Connection{copy, Connection::read_write};
    });
    base::or_say("Cannot finish recovery copy", [&] { store::copy_contents(backup, db); });
    base::or_say("Cannot finish standalone recovery copy", [&] { db.script("PRAGMA journal_mode=DELETE"); });
    store::open_record_index(db);
    store::open_search_index(db);
    store::Savepoint savepoint{db, "finish_restore"};
    settle_restored_records(db);
    savepoint.release();
    verify_backup(db);
}

// Nothing when this one can't be used.
bool prepare_from(const fs::path& backup, const fs::path& profile) {
    try {
        const BackupReader reader{backup};
        verify_backup(*reader);
        remove_old_copy(profile);
        prepare(*reader, profile / repaired_file);
        return true;
    } catch (const std::exception&) {
        return false;
    }
}

std::string cause_of(const fs::path& file) {
    std::error_code error;
    if (fs::file_size(file, error) == 0 || error) return "missing";
    if (::faccessat(AT_FDCWD, file.c_str(), W_OK, AT_EACCESS) != 0) return "read-only";
    try {
        Connection db = open_for_check(file);
        const std::int64_t version = store::schema_version(db);
        if (version > store::newest_schema) return "newer";
        if (version == 0 && db.query("SELECT 1 FROM sqlite_schema").next()) return "foreign";
        return is_key_lost(db) ? "key" : "damaged";
    } catch (const Failure&) {
        return "damaged";
    }
}

bool can_read_state(const fs::path& file) {
    Connection db{file, Connection::read_only};
    store::Rows rows = db.query("SELECT value FROM state LIMIT 1");
    if (!rows.next()) return true;
    try {
        platform::open_sealed(rows.text(0));
        return true;
    } catch (const Failure&) {
        return false;
    }
}

}  // namespace

Json prepare_latest_backup(const fs::path& profile) {
    const Json source = identity_of_files(profile);
    std::error_code error;
    const fs::directory_iterator folder{profile / backups_folder, error};
    if (error) throw Failure{"No backup directory is available"};
    for (const FoundFile& backup : all_backups(profile / backups_folder)) {
        if (!prepare_from(backup.path, profile)) continue;
        if (identity_of_files(profile) != source)
            throw Failure{"The source changed during recovery; original data was kept"};
        base::or_say("Cannot mark recovery as ready", [&] { mark_ready(profile, source); });
        return {{"filename", backup.path.filename().string()}, {"ready", true}};
    }
    throw Failure{"No verified healthy backup is available; original data was kept"};
}

void mark_ready(const fs::path& profile, const Json& source) {
    const Json manifest{
        {"at", base::now_seconds()}, {"candidate", fingerprint(profile / repaired_file)}, {"source", source}};
    base::write_file(profile / manifest_file, base::write_json(manifest));
}

Json examine_workspace(const fs::path& profile) {
    const std::string cause = cause_of(profile / workspace_file);
    return {{"cause", cause},
            {"repair", cause == "damaged"},
            {"copies", all_backups(profile / backups_folder).size()}};
}

void set_aside_lost_state(const fs::path& profile) {
    std::error_code error;
    if (!fs::exists(profile / manifest_file, error) || !fs::exists(profile / state_file, error)) return;
    try {
        if (can_read_state(profile / state_file)) return;
        const fs::path aside = profile / backups_folder /
                               ("damaged-" + std::to_string(base::now_seconds()) + "-" + base::new_uuid());
        base::make_private_folder(aside);
        for (const char* const suffix : {"-wal", "-shm", ""}) {
            const fs::path name = with_suffix(state_file, suffix);
            if (fs::exists(profile / name)) fs::rename(profile / name, aside / name);
        }
    } catch (const std::exception&) {
        // The state's own opening has the sentence for it.
    }
}

}  // namespace health

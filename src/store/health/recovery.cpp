#include "store/health/recovery.h"

#include <fcntl.h>
#include <unistd.h>

#include "base/failure.h"
#include "base/files.h"
#include "base/time.h"
#include "store/disk_space.h"
#include "store/health/adapt_copy.h"
#include "store/health/backup_reader.h"
#include "store/health/database_files.h"
#include "store/health/profile_files.h"
#include "store/health/rebuild.h"
#include "store/online_copy.h"
#include "store/schema.h"

namespace health {

namespace {

namespace fs = std::filesystem;
using store::Connection;

void remove_old(const fs::path& file, const char* error_message) {
    std::error_code error;
    fs::remove(file, error);
    if (error) throw Failure{error_message};
}

void remove_old_copy(const fs::path& profile) {
    remove_old(profile / manifest_file, "Cannot retire old repair manifest");
    for (const char* const suffix : {"", "-journal", "-wal", "-shm"})
        remove_old(with_suffix(profile / repaired_file, suffix), "Cannot prepare a fresh recovery copy");
}

// Opens the damaged workspace for the information that it still has. Returns null if that fails.
std::unique_ptr<Connection> open_damaged(const fs::path& file) {
    if (has_only_its_log(file)) return nullptr;
    try {
        return std::make_unique<Connection>(file, Connection::read_only);
    } catch (const Failure&) {
        return nullptr;
    }
}

void prepare(Connection& backup, const fs::path& copy) {
    require_disk_space(copy.parent_path(), size_of(backup));
    {
        Connection db = base::or_fail("Cannot create recovery copy", [&] {
            return Connection{copy, Connection::read_write};
        });
        base::or_fail("Cannot finish recovery copy", [&] { store::copy_contents(backup, db); });
        base::or_fail("Cannot finish standalone recovery copy",
                      [&] { db.run_script("PRAGMA journal_mode=DELETE"); });
    }
    adapt_copy(copy, open_damaged(copy.parent_path() / workspace_file).get());
    Connection db = open_for_check(copy);
    verify_backup(db);
}

// Returns null if this copy is damaged. A full disk is thrown instead, since trying an older copy would not
// help.
std::unique_ptr<BackupReader> open_intact(const fs::path& backup) {
    try {
        auto reader = std::make_unique<BackupReader>(backup);
        verify_backup(**reader);
        check_adapted_tables(**reader);
        return reader;
    } catch (const FullDisk&) {
        throw;
    } catch (const std::exception&) {
        return nullptr;
    }
}

std::string cause_of(const fs::path& file) {
    // A start updates unfinished records, for which SQLite needs disk space.
    if (!store::has_disk_space(file.parent_path(), 0)) return "full";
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

}  // namespace

Json prepare_latest_backup(const fs::path& profile, std::string_view chosen) {
    const Json source = fingerprint_files(profile);
    const std::vector<FoundFile> backups = all_backups(backups_folder(profile));
    std::error_code error;
    const fs::directory_iterator folder{backups_folder(profile), error};
    if (error && backups.empty()) throw Failure{"No backup directory is available"};
    for (const FoundFile& backup : backups) {
        if (!chosen.empty() && backup.path.filename() != chosen) continue;
        const auto reader = open_intact(backup.path);
        if (!reader) continue;
        remove_old_copy(profile);
        try {
            prepare(**reader, profile / repaired_file);
        } catch (const Failure&) {
            remove_old_copy(profile);
            throw;
        }
        if (fingerprint_files(profile) != source)
            throw Failure{"The source changed during recovery; original data was kept"};
        base::or_fail("Cannot mark recovery as ready", [&] { mark_ready(profile, source); });
        return {{"filename", backup.path.filename().string()}, {"createdAt", backup.time}, {"ready", true}};
    }
    throw Failure{"No verified healthy backup is available; original data was kept"};
}

void mark_ready(const fs::path& profile, const Json& source) {
    const Json manifest{
        {"at", base::now_seconds()}, {"candidate", fingerprint(profile / repaired_file)}, {"source", source}};
    base::write_file(profile / manifest_file, base::serialize_json(manifest));
}

Json examine_workspace(const fs::path& profile) {
    const std::string cause = cause_of(profile / workspace_file);
    return {{"cause", cause},
            {"repair", cause == "damaged"},
            {"copies", all_backups(backups_folder(profile)).size()}};
}

}  // namespace health

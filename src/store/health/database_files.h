#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "store/connection.h"

// Checks the workspace database for damage and replaces a damaged one.
namespace health {

inline constexpr const char* workspace_file = "workspace.sqlite3";
inline constexpr const char* repaired_file = "workspace.repaired.sqlite3";
inline constexpr const char* manifest_file = "workspace.repair-ready";

// Folder for backups and for what a repair has set aside.
inline std::filesystem::path backups_folder(const std::filesystem::path& profile) {
    return profile / "backups";
}
inline constexpr const char* fallback_backups_folder = "backups-here";  // see writable_backups_folder()

// Appends a suffix of SQLite, such as "-wal", to the file name.
std::filesystem::path with_suffix(std::filesystem::path file, std::string_view suffix);

// Returns the folder in which to write new backups: `backups`, or one beside it if `backups` leads to a disk
// that is unplugged or read-only, so that repairs and restores still work.
std::filesystem::path writable_backups_folder(const std::filesystem::path& backups);

// Works across disks. Can be repeated after an interruption.
void move_file(const std::filesystem::path& from, const std::filesystem::path& to);

// Whether this process has the database open. If so, files opened for reading stay open, since closing them
// would drop SQLite's locks.
enum class DatabaseUse { closed, open };

// Returns the SHA-256 in hexadecimal. Fails with "Cannot verify database files".
std::string fingerprint(const std::filesystem::path& file, DatabaseUse use = DatabaseUse::closed);

// Returns {database, wal, journal}, the fingerprint of each workspace file or null if it is missing. An empty
// log counts as missing.
Json fingerprint_files(const std::filesystem::path& folder, DatabaseUse use = DatabaseUse::closed);

// Whether the database file is empty and only its log has data. Opening the database would make SQLite delete
// the log.
bool has_only_its_log(const std::filesystem::path& file);

// Opens a database that may be damaged, read-only. Fails with "Cannot open the database to check it".
store::Connection open_for_check(const std::filesystem::path& file);

// Returns the rows of a check such as "PRAGMA integrity_check". For an intact database, that is only "ok".
std::vector<std::string> check_results(store::Connection& db, const char* check);
bool is_intact(const std::vector<std::string>& results);

std::uintmax_t size_of(store::Connection& db);  // in bytes, after a checkpoint

// Whether an operation failed because the workspace file itself is damaged. If so, the next start checks it
// completely.
bool is_damaged(const std::filesystem::path& file);

void checkpoint_log(store::Connection& db);

}  // namespace health

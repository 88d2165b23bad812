#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "store/connection.h"

// Whether the workspace database is sound, and how a damaged one is replaced.
namespace health {

inline constexpr const char* workspace_file = "workspace.sqlite3";
inline constexpr const char* repaired_file = "workspace.repaired.sqlite3";
inline constexpr const char* manifest_file = "workspace.repair-ready";

// Where the workspace's copies lie, and what a repair has set aside.
inline std::filesystem::path folder_of_copies(const std::filesystem::path& profile) {
    return profile / "backups";
}
inline constexpr const char* spare_folder = "backups-here";  // see place_for_copies()

// `file` with what SQLite puts behind its name, for example "-wal".
std::filesystem::path with_suffix(std::filesystem::path file, std::string_view suffix);

// Where something can be written that belongs into this backups folder: there. Only where it leads to a disk
// that is unplugged or can only be read, beside it, so that a repair and the way back to a copy work.
std::filesystem::path place_for_copies(const std::filesystem::path& backups);

// Also to another disk. What was interrupted there can be done again.
void move_file(const std::filesystem::path& from, const std::filesystem::path& to);

// Whether this process has the database open. What is opened to be read then stays open: closing it would
// drop the locks that SQLite holds on the file.
enum class Use { closed, open };

// SHA-256 in hexadecimal digits. Failures: "Cannot verify database files".
std::string fingerprint(const std::filesystem::path& file, Use use = Use::closed);

// {database, wal, journal}: what the workspace consists of, each a fingerprint or null. An empty log counts
// as none.
Json identity_of_files(const std::filesystem::path& folder, Use use = Use::closed);

// Whether all that is left of a database is its log. SQLite would remove that while it opens the empty file.
bool has_only_its_log(const std::filesystem::path& file);

// A connection that changes nothing, for a database that may be damaged. Failures: "Cannot open the database
// to check it".
store::Connection open_for_check(const std::filesystem::path& file);

// The rows of a check such as "PRAGMA integrity_check"; a sound database answers "ok" alone.
std::vector<std::string> findings(store::Connection& db, const char* check);
bool is_sound(const std::vector<std::string>& findings);

std::uintmax_t size_of(store::Connection& db);  // in bytes, once its log is folded into the file

// Whether the workspace's file itself is the reason why something failed. Then the next start knows it.
bool is_damaged(const std::filesystem::path& file);

void fold_log_into_file(store::Connection& db);

}  // namespace health

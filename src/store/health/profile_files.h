#pragma once

#include <cstdint>
#include <filesystem>
#include <vector>

#include "base/time.h"

// Finds files in a profile folder by name and type. A missing folder counts as empty, unreadable entries are
// skipped, and symlinks are never followed.
namespace health {

struct FoundFile {
    std::filesystem::path path;
    std::int64_t time = 0;  // seconds since 1970
};

// Returns copies with their creation time in the name: "workspace-1700000000-….sqlite3". `time` is that
// number of seconds.
std::vector<FoundFile> numbered_copies(const std::filesystem::path& backups);

std::vector<FoundFile> automatic_backups(const std::filesystem::path& backups);  // newest first

// Prefix of plain copies of a workspace beyond 2 GiB, which has no regular backups. One of each kind is kept:
// automatic, manual, and from before the last restore or import.
inline constexpr std::string_view large_copy_prefix = "large-workspace-";

std::vector<FoundFile> large_copies(const std::filesystem::path& backups);  // newest first

// Whether a file of this name is a copy from which a lost workspace can be restored.
bool is_backup_name(std::string_view name);
std::vector<FoundFile> all_backups(const std::filesystem::path& backups);  // newest first

// Returns a unique name for a new copy. Typical arguments are "workspace-manual-" and ".sqlite3".
std::string new_name(std::string_view prefix, std::string_view extension = {},
                     std::int64_t time = base::now_seconds());

// Returns the beginning of that name, with `large_copy_prefix` in front if the copy is that large.
std::string name_prefix_by_size(const std::filesystem::path& copy, std::string prefix);

// Creates a folder for a damaged database that is about to be replaced.
std::filesystem::path new_replaced_database_folder(const std::filesystem::path& profile);
std::vector<FoundFile> replaced_databases(const std::filesystem::path& backups);  // newest first

// Returns restore points of project folders unused for longer than `age` seconds, except those needed by the
// work copy of a run.
std::vector<std::filesystem::path> old_restore_points(const std::filesystem::path& folder, std::int64_t now,
                                                      std::int64_t age);

// Removes files left by repairs: databases set aside more than 30 days ago, except the last two, and prepared
// copies that were not installed within a week.
void remove_old_repair_files(const std::filesystem::path& profile, std::int64_t now);

}  // namespace health

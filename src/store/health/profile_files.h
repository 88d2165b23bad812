#pragma once

#include <cstdint>
#include <filesystem>
#include <vector>

#include "base/time.h"

// What lies in a profile folder beside the workspace, told apart by name and kind. A folder that is not there
// holds nothing, an entry that cannot be read is passed over, and links are never followed.
namespace health {

struct FoundFile {
    std::filesystem::path path;
    std::int64_t time = 0;  // seconds since 1970
};

// Copies whose name begins with the second in which they were made: "workspace-1700000000-….sqlite3". Their
// time is that number.
std::vector<FoundFile> numbered_copies(const std::filesystem::path& backups);

std::vector<FoundFile> automatic_backups(const std::filesystem::path& backups);  // newest first

// A workspace beyond 2 GiB has no backups like the others. In their place stands one plain copy under a name
// of its own, and one of what it was before the last restore or import.
inline constexpr std::string_view large_copy = "large-workspace-";

std::vector<FoundFile> large_copies(const std::filesystem::path& backups);  // newest first

// Everything that a lost workspace could come back from, newest first.
bool is_backup_name(std::string_view name);
std::vector<FoundFile> all_backups(const std::filesystem::path& backups);

// "workspace-manual-" and ".sqlite3" give the name of a copy that is made now, which no other has.
std::string new_name(std::string_view beginning, std::string_view ending = {},
                     std::int64_t time = base::now_seconds());

// How that name begins when the copy is as large as this one: see `large_copy`.
std::string beginning_by_size(const std::filesystem::path& copy, std::string beginning);

// For databases that make room for better ones.
std::filesystem::path new_set_aside_folder(const std::filesystem::path& profile);
std::vector<FoundFile> set_aside_databases(const std::filesystem::path& backups);  // newest first

// Restore points of project folders that nobody has touched for longer than that, without those that a run's
// work copy still needs.
std::vector<std::filesystem::path> old_restore_points(const std::filesystem::path& folder, std::int64_t now,
                                                      std::int64_t age);

// What repairs have left behind and nobody needs any more: databases set aside more than 30 days ago, except
// the last two, and prepared copies that were not installed within a week.
void remove_old_repair_files(const std::filesystem::path& profile, std::int64_t now);

}  // namespace health

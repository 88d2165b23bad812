#include "store/health/profile_files.h"

#include <algorithm>
#include <sys/stat.h>

#include "base/files.h"
#include "base/ids.h"
#include "base/numbers.h"
#include "restore_points/work_copies.h"
#include "store/health/backup_reader.h"
#include "store/health/database_files.h"

namespace health {

namespace {

enum class Kind { file, folder };

std::vector<FoundFile> entries(const std::filesystem::path& folder, Kind kind,
                               const std::function<bool(std::string_view name)>& is_match) {
    std::vector<FoundFile> found;
    std::error_code error;
    std::filesystem::directory_iterator entry{folder, error};
    for (; !error && entry != std::filesystem::directory_iterator{}; entry.increment(error)) {
        if (!is_match(entry->path().filename().native())) continue;
        struct stat info {};
        if (::lstat(entry->path().c_str(), &info) != 0) continue;
        const bool is_folder = S_ISDIR(info.st_mode);
        if (is_folder != (kind == Kind::folder) || S_ISLNK(info.st_mode)) continue;
        found.push_back({entry->path(), info.st_mtim.tv_sec});
    }
    return found;
}

std::vector<FoundFile> copies(const std::filesystem::path& backups, Kind kind,
                              const std::function<bool(std::string_view name)>& is_match) {
    std::vector<FoundFile> found = entries(backups, kind, is_match);
    std::ranges::move(entries(backups.parent_path() / fallback_backups_folder, kind, is_match),
                      std::back_inserter(found));
    return found;
}

std::vector<FoundFile> newest_first(std::vector<FoundFile> files) {
    std::ranges::sort(files, [](const FoundFile& a, const FoundFile& b) {
        return a.time != b.time ? a.time > b.time : a.path > b.path;
    });
    return files;
}

// "workspace-42-a.sqlite3" gives 42.
std::optional<std::int64_t> number_of_copy(std::string_view name) {
    constexpr std::string_view begin = "workspace-";
    constexpr std::string_view end = ".sqlite3";
    if (name.size() < begin.size() + end.size() || !name.starts_with(begin) || !name.ends_with(end))
        return std::nullopt;
    name.remove_prefix(begin.size());
    name.remove_suffix(end.size());
    name = name.substr(0, name.find('-'));
    return base::parse_number<std::int64_t>(name);
}

}  // namespace

std::vector<FoundFile> numbered_copies(const std::filesystem::path& backups) {
    std::vector<FoundFile> copies =
        entries(backups, Kind::file, [](std::string_view name) { return number_of_copy(name).has_value(); });
    for (FoundFile& copy : copies)
        copy.time = *number_of_copy(copy.path.filename().native());
    return copies;
}

std::vector<FoundFile> automatic_backups(const std::filesystem::path& backups) {
    return newest_first(entries(backups, Kind::file, [](std::string_view name) {
        return name.starts_with("workspace-auto-") && name.ends_with(".zip");
    }));
}

std::vector<FoundFile> large_copies(const std::filesystem::path& backups) {
    return newest_first(copies(backups, Kind::file,
                               [](std::string_view name) { return name.starts_with(large_copy_prefix); }));
}

bool is_backup_name(std::string_view name) {
    if (name.starts_with(large_copy_prefix)) return name.ends_with(".sqlite3");
    return name.size() >= 10 && name.starts_with("workspace-") &&
           (name.ends_with(".sqlite3") || name.ends_with(".zip"));
}

std::vector<FoundFile> all_backups(const std::filesystem::path& backups) {
    return newest_first(copies(backups, Kind::file, is_backup_name));
}

std::string new_name(std::string_view prefix, std::string_view extension, std::int64_t time) {
    return std::string{prefix} + std::to_string(time) + '-' + base::new_uuid() + std::string{extension};
}

std::string name_prefix_by_size(const std::filesystem::path& copy, std::string prefix) {
    const bool is_large = std::filesystem::file_size(copy) > max_backup_bytes;
    if (is_large && !prefix.starts_with(large_copy_prefix)) prefix.insert(0, "large-");
    return prefix;
}

std::filesystem::path new_replaced_database_folder(const std::filesystem::path& profile) {
    std::filesystem::path folder = writable_backups_folder(backups_folder(profile)) / new_name("damaged-");
    base::make_private_folder(folder);
    return folder;
}

std::vector<FoundFile> replaced_databases(const std::filesystem::path& backups) {
    return newest_first(
        copies(backups, Kind::folder, [](std::string_view name) { return name.starts_with("damaged-"); }));
}

std::vector<std::filesystem::path> old_restore_points(const std::filesystem::path& folder, std::int64_t now,
                                                      std::int64_t age) {
    std::vector<std::filesystem::path> old;
    for (const FoundFile& point : entries(folder, Kind::folder, [](std::string_view) { return true; })) {
        struct stat index {};
        const bool has_index = ::lstat((point.path / "index").c_str(), &index) == 0;
        const bool is_old = now - (has_index ? index.st_mtim.tv_sec : point.time) > age;
        if (is_old && !restore_points::has_work_copies(point.path)) old.push_back(point.path);
    }
    return old;
}

void remove_old_repair_files(const std::filesystem::path& profile, std::int64_t now) {
    constexpr std::int64_t day = 86'400;
    constexpr std::size_t min_kept = 2;
    std::error_code ignored;
    const auto replaced = replaced_databases(backups_folder(profile));
    for (std::size_t i = min_kept; i < replaced.size(); ++i) {
        if (now - replaced[i].time > 30 * day) std::filesystem::remove_all(replaced[i].path, ignored);
    }
    const bool is_installation_due = std::filesystem::exists(profile / manifest_file, ignored);
    const std::string_view copy = repaired_file;
    const auto is_leftover = [&](std::string_view name) {
        if (name.starts_with("workspace.repair-stale-")) return true;
        if (is_installation_due || !name.starts_with(copy)) return false;
        const std::string_view extension = name.substr(copy.size());
        return extension.empty() || extension == "-wal" || extension == "-shm" || extension == "-journal";
    };
    for (const FoundFile& file : entries(profile, Kind::file, is_leftover)) {
        if (now - file.time > 7 * day) std::filesystem::remove(file.path, ignored);
    }
}

}  // namespace health

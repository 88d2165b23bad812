#include "store/health/storage_space.h"

#include <algorithm>
#include <sys/stat.h>

#include "base/failure.h"
#include "base/text.h"
#include "base/time.h"
#include "platform/file_lock.h"
#include "store/health/backup_records.h"
#include "store/health/database_files.h"
#include "store/health/profile_files.h"

namespace health {

namespace {

namespace fs = std::filesystem;

struct Group {
    const char* name;
    std::vector<fs::path> paths;
};

std::vector<fs::path> folders_in(const fs::path& folder) {
    std::vector<fs::path> found;
    std::error_code error;
    fs::directory_iterator entry{folder, error};
    for (; !error && entry != fs::directory_iterator{}; entry.increment(error)) {
        std::error_code ignored;
        if (fs::symlink_status(entry->path(), ignored).type() == fs::file_type::directory)
            found.push_back(entry->path());
    }
    return found;
}

std::uintmax_t size_of(const fs::path& path) {
    struct stat info {};
    if (::lstat(path.c_str(), &info) != 0 || S_ISLNK(info.st_mode)) return 0;
    if (!S_ISDIR(info.st_mode)) return static_cast<std::uintmax_t>(info.st_size);
    std::uintmax_t size = 0;
    std::error_code error;
    fs::directory_iterator entry{path, error};
    for (; !error && entry != fs::directory_iterator{}; entry.increment(error))
        size += size_of(entry->path());
    return size;
}

void find_caches(const fs::path& folder, int levels, std::vector<fs::path>& found) {
    constexpr std::string_view names[] = {
        "cache", "code cache", "gpucache", "dawncache", "dawngraphitecache", "grshadercache", "cachestorage"};
    if (levels == 0) return;
    for (const fs::path& inner : folders_in(folder)) {
        if (std::ranges::find(names, base::ascii_lower(inner.filename().native())) != std::end(names)) {
            found.push_back(inner);
        } else {
            find_caches(inner, levels - 1, found);
        }
    }
}

std::vector<fs::path> browser_caches(const fs::path& profile, const IsBrowserRunning& is_running) {
    constexpr int levels = 5;
    std::vector<fs::path> found;
    for (const char* const browsers : {"browser-pane/browser", "browser"}) {
        for (const fs::path& browser : folders_in(profile / browsers)) {
            if (!is_running(browser)) find_caches(browser, levels, found);
        }
    }
    return found;
}

std::vector<fs::path> older_backups(const fs::path& backups) {
    constexpr std::size_t kept = 2;
    std::vector<fs::path> copies;
    for (const FoundFile& copy : automatic_backups(backups))
        copies.push_back(copy.path);
    return removable_backups(copies, kept);
}

std::vector<Group> freeable(const fs::path& profile, const IsBrowserRunning& is_running) {
    constexpr std::int64_t thirty_days = 30 * 86'400;
    return {
        {"browserCaches", browser_caches(profile, is_running)},
        {"oldBackups", older_backups(backups_folder(profile))},
        {"oldRestorePoints", old_restore_points(profile / "checkpoints", base::now_seconds(), thirty_days)}};
}

std::uintmax_t free_path(const fs::path& path) {
    const std::uintmax_t before = size_of(path);
    base::remove_recursively(path);  // a partly deleted store would reject new restore points
    return before - std::min(before, size_of(path));
}

// Skips restore points that a run has locked to use them again.
std::uintmax_t remove_restore_points(const fs::path& store) {
    try {
        const auto lock = platform::FileLock::try_acquire(store / "tavrel.lock");
        return lock ? free_path(store) : 0;
    } catch (const Failure&) {
        return 0;
    }
}

}  // namespace

Json space_usage(const fs::path& profile, const IsBrowserRunning& is_browser_running) {
    Json kinds = Json::object();
    std::uintmax_t sum = 0;
    for (const auto& [name, paths] : freeable(profile, is_browser_running)) {
        std::uintmax_t bytes = 0;
        for (const fs::path& path : paths)
            bytes += size_of(path);
        kinds[name] = {{"bytes", bytes}, {"items", paths.size()}};
        sum += bytes;
    }
    return {{"kinds", kinds}, {"freeable", sum}, {"total", size_of(profile)}};
}

Json free_space(const fs::path& profile, const IsBrowserRunning& is_browser_running) {
    std::uintmax_t freed = 0;
    for (const auto& [name, paths] : freeable(profile, is_browser_running)) {
        const bool is_restore_points = std::string_view{name} == "oldRestorePoints";
        for (const fs::path& path : paths)
            freed += is_restore_points ? remove_restore_points(path) : free_path(path);
    }
    return {{"freed", freed}, {"after", space_usage(profile, is_browser_running)}};
}

}  // namespace health

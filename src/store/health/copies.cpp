#include "store/health/copies.h"

#include <algorithm>
#include <functional>
#include <set>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/time.h"
#include "store/damage.h"
#include "store/health/backup_reader.h"
#include "store/health/database_files.h"
#include "store/health/profile_files.h"
#include "store/health/unchanged_copy.h"
#include "store/online_copy.h"

namespace health {

namespace {

namespace fs = std::filesystem;

constexpr const char* safety_copy_prefix = "workspace-";
constexpr const char* copy_failed = "The safety copy could not be checked; nothing was changed";

void check_copy(const fs::path& copy, const std::stop_token& stop) {
    base::or_fail(copy_failed, [&] {
        const BackupReader reader{copy, stop};
        verify_backup(*reader);
    });
}

// Keeps one large copy of each kind: automatic, manual, and before an operation.
void remove_other_large_copies(const fs::path& new_copy, const std::vector<fs::path>& needed) {
    const auto kind_of = [](const fs::path& copy) {
        const std::string name = copy.filename();
        return name.substr(0, name.find_first_of("0123456789"));
    };
    for (const FoundFile& other : large_copies(new_copy.parent_path())) {
        const auto is_same = [&](const fs::path& copy) { return copy.filename() == other.path.filename(); };
        std::error_code ignored;
        if (kind_of(other.path) == kind_of(new_copy) && !is_same(new_copy) &&
            std::ranges::none_of(needed, is_same))
            fs::remove(other.path, ignored);
    }
}

// Returns a time after that of all other copies. The oldest ones are deleted first, and after the clock was
// set back, the newest must not count as one of them.
std::int64_t time_of_next_copy(const fs::path& folder) {
    std::int64_t time = base::now_seconds();
    for (const FoundFile& copy : numbered_copies(folder))
        time = std::max(time, copy.time + 1);
    return time;
}

// The copy gets its final name when it is complete, so that nobody finds a partial one.
fs::path make_copy(const fs::path& workspace, std::string name_prefix,
                   const std::vector<fs::path>& needed = {}, const std::stop_token& stop = {}) {
    constexpr const char* no_folder = "Cannot create backup directory";
    const fs::path backups = backups_folder(workspace.parent_path());
    const fs::path folder = name_prefix == safety_copy_prefix ? writable_backups_folder(backups) : backups;
    base::or_fail(no_folder, [&] { base::make_private_folder(folder); });
    require_disk_space(folder, fs::file_size(workspace));
    const auto unfinished =
        base::or_fail(no_folder, [&] { return unfinished_copy(workspace.parent_path()); });
    or_report_damage(workspace, stop, [&] {
        store::copy_workspace(workspace, unfinished->path(), [&] {
            if (stop.stop_requested()) throw Failure{copy_failed};
        });
        check_copy(unfinished->path(), stop);
    });
    name_prefix = name_prefix_by_size(unfinished->path(), std::move(name_prefix));
    fs::path copy = folder / new_name(name_prefix, ".sqlite3", time_of_next_copy(folder));
    base::or_fail(no_folder, [&] { unfinished->publish(copy); });
    if (name_prefix.starts_with(large_copy_prefix)) remove_other_large_copies(copy, needed);
    return copy;
}

// Whether the copy contains a restored backup without changes, so that deleting it loses no work.
bool contains_unchanged_backup(const FoundFile& copy) {
    try {
        const BackupReader reader{copy.path};
        return is_unchanged_copy(*reader);
    } catch (const std::exception&) {
        return false;
    }
}

void remove_older_copies(const fs::path& folder, const std::vector<fs::path>& needed) {
    constexpr std::ptrdiff_t max_copies = 3;
    std::set<fs::path> kept;
    std::error_code error;
    for (const fs::path& path : needed) {
        const fs::path resolved = fs::canonical(path, error);
        if (!error) kept.insert(resolved);
    }
    const auto is_kept = [&](const FoundFile& copy) {
        return kept.contains(fs::canonical(copy.path, error));
    };
    std::vector<FoundFile> copies = numbered_copies(folder);
    if (std::ssize(copies) <= max_copies) return;
    std::ranges::sort(copies, std::greater{}, &FoundFile::time);
    std::ranges::stable_partition(copies, std::not_fn(contains_unchanged_backup));
    std::ptrdiff_t remaining = max_copies - std::ranges::count_if(copies, is_kept);
    for (const FoundFile& copy : copies) {
        if (!is_kept(copy) && --remaining < 0) fs::remove(copy.path, error);
    }
}

}  // namespace

fs::path make_manual_copy(const fs::path& workspace) {
    return make_copy(workspace, "workspace-manual-");
}

fs::path make_safety_copy(const fs::path& workspace, const std::vector<fs::path>& needed) {
    const fs::path copy = make_copy(workspace, safety_copy_prefix, needed);
    std::vector<fs::path> kept = needed;
    kept.push_back(copy);
    remove_older_copies(copy.parent_path(), kept);
    return copy;
}

fs::path make_large_copy(const fs::path& workspace, const std::stop_token& stop) {
    return make_copy(workspace, std::string{large_copy_prefix} + "auto-", {}, stop);
}

void or_report_damage(const fs::path& workspace, const std::stop_token& stop,
                      const std::function<void()>& copy) {
    try {
        copy();
    } catch (const FullDisk&) {
        throw;
    } catch (const Failure&) {
        if (!stop.stop_requested() && is_damaged(workspace)) throw Failure{store::damage_failure};
        throw;
    }
}

}  // namespace health

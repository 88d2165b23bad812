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
#include "store/health/unchanged.h"
#include "store/workspace.h"

namespace health {

namespace {

namespace fs = std::filesystem;

void check_copy(const fs::path& copy) {
    base::or_say("The safety copy could not be checked; nothing was changed", [&] {
        if (fs::file_size(copy) > largest_backup) throw Failure{"A larger copy could not be restored"};
        const BackupReader reader{copy};
        verify_backup(*reader);
    });
}

// It gets its name when it is whole, so that nobody ever finds half a copy.
fs::path make_copy(const fs::path& workspace, const std::string& beginning) {
    constexpr const char* no_folder = "Cannot create backup directory";
    const fs::path folder = workspace.parent_path() / backups_folder;
    base::or_say(no_folder, [&] { base::make_private_folder(folder); });
    need_room(folder, fs::file_size(workspace));
    const auto unfinished = base::or_say(no_folder, [&] { return unfinished_copy(workspace.parent_path()); });
    try {
        store::copy_workspace(workspace, unfinished->path());
        check_copy(unfinished->path());
    } catch (const Failure&) {
        if (is_damaged(workspace)) throw Failure{store::damage_found};
        throw;
    }
    fs::path copy =
        folder / (beginning + std::to_string(base::now_seconds()) + "-" + base::new_uuid() + ".sqlite3");
    base::or_say(no_folder, [&] { unfinished->publish(copy); });
    return copy;
}

// Then its loss costs nobody any work.
bool holds_unchanged_copy(const FoundFile& copy) {
    try {
        const BackupReader reader{copy.path};
        return is_unchanged_copy(*reader);
    } catch (const std::exception&) {
        return false;
    }
}

void remove_older_copies(const fs::path& folder, const std::vector<fs::path>& needed) {
    constexpr std::ptrdiff_t kept_in_all = 3;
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
    if (std::ssize(copies) <= kept_in_all) return;
    std::ranges::sort(copies, std::greater{}, &FoundFile::time);
    std::ranges::stable_partition(copies, std::not_fn(holds_unchanged_copy));
    std::ptrdiff_t others = kept_in_all - std::ranges::count_if(copies, is_kept);
    for (const FoundFile& copy : copies) {
        if (!is_kept(copy) && --others < 0) fs::remove(copy.path, error);
    }
}

}  // namespace

fs::path make_manual_copy(const fs::path& workspace) {
    return make_copy(workspace, "workspace-manual-");
}

fs::path make_safety_copy(const fs::path& workspace, const std::vector<fs::path>& needed) {
    const fs::path copy = make_copy(workspace, "workspace-");
    std::vector<fs::path> kept = needed;
    kept.push_back(copy);
    remove_older_copies(copy.parent_path(), kept);
    return copy;
}

}  // namespace health

#include "programs/policy_folder.h"

#include <algorithm>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/text.h"
#include "programs/folder_cleanup.h"
#include "programs/temporary_folder.h"

namespace programs {

namespace {

namespace fs = std::filesystem;

constexpr const char* lock_file = "lifetime.lock";
constexpr const char* owner_file = "tavrel-policy-owner";
constexpr const char* owner = "Tavrel disposable policy v1";
constexpr const char* retired_file = "tavrel-policy-retired";
constexpr const char* parents[] = {"work-programs", "media-policies"};
constexpr const char* being_removed = "Program policy is being retired";

bool is_policy_folder(const fs::path& folder) {
    return std::ranges::count(parents, folder.parent_path().filename()) > 0 &&
           is_uuid(folder.filename().native());
}

// Keeps the lock until the folder is gone and removes the mark last, so that no process starts to use a
// partly removed folder.
void remove_folder(const fs::path& folder) {
    std::error_code ignored;
    for (const fs::path& entry : base::entries_of(folder)) {
        if (entry.filename() != retired_file && entry.filename() != lock_file) force_remove(entry);
    }
    fs::remove_all(folder, ignored);
}

void remove_if_unused(const fs::path& folder) {
    try {
        if (!is_policy_folder(folder) || !fs::is_directory(fs::symlink_status(folder)) ||
            base::read_file(folder / owner_file, 64, false) != owner || !fs::exists(folder / lock_file))
            return;
        const auto exclusive_lock = platform::FileLock::try_acquire(folder / lock_file);
        if (!exclusive_lock) return;  // another process still uses it
        base::write_file(folder / retired_file, "retired");
        const bool are_traces_gone = finish_interrupted_cleanups(folder);
        if (remove_temporary_folders(folder) && are_traces_gone) remove_folder(folder);
    } catch (const std::exception&) {
        // The next call for this folder tries again.
    }
}

}  // namespace

fs::path real_path(const fs::path& path) {
    return base::or_fail("The program or work folder is unavailable", [&] { return fs::canonical(path); });
}

PolicyFolder PolicyFolder::create(const fs::path& parent) {
    const fs::path folder = parent / base::new_uuid();
    base::or_fail("Cannot prepare isolated program execution", [&] { base::make_private_folder(folder); });
    return PolicyFolder{folder};
}

PolicyFolder::PolicyFolder(const fs::path& folder) : path_(real_path(folder)) {
    if (!is_policy_folder(path_)) throw Failure{"Invalid owned program policy directory"};
    usage_lock_ = base::or_fail("Cannot protect active program policy", [&] {
        return platform::FileLock::try_acquire(path_ / lock_file, platform::FileLock::shared);
    });
    if (!usage_lock_ || fs::exists(path_ / retired_file)) throw Failure{being_removed};
    base::or_fail("Cannot mark owned program policy", [&] { base::write_file(path_ / owner_file, owner); });
}

PolicyFolder::~PolicyFolder() {
    if (!usage_lock_) return;
    usage_lock_.reset();
    remove_if_unused(path_);
}

void remove_stale_policy_folders(const fs::path& profile) {
    for (const char* const parent : parents) {
        for (const fs::path& folder : base::entries_of(profile / parent))
            remove_if_unused(folder);
    }
}

}  // namespace programs

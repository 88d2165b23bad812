#include "app/sweep.h"

#include <sys/stat.h>

#include "base/failure.h"
#include "base/files.h"
#include "base/time.h"
#include "programs/policy_folder.h"
#include "restore_points/recovery.h"
#include "store/conversations.h"
#include "store/health/profile_files.h"
#include "store/health/temporary_file.h"
#include "store/records.h"

namespace app {

namespace {

namespace fs = std::filesystem;

constexpr std::int64_t day = 86'400;

struct Entry {
    std::string name;
    std::int64_t age;  // since its last change, in seconds
    store::Connection& db;
};

// How it is known that nobody needs an entry any more.
using Rule = bool (*)(const Entry& entry);

// Whose run or deletion has ended with the app: secrets in the clear wait for nothing.
bool at_once(const Entry&) {
    return true;
}
bool setup_of_a_run(const Entry& entry) {
    return entry.name.starts_with("setup-") || entry.age > 2 * day;
}
bool after_two_days(const Entry& entry) {
    return entry.age > 2 * day;
}
// What agents asked for is carried out first (agents/requests.h).
bool requests_of_no_run(const Entry& entry) {
    return entry.age > 2 * day && !store::load_record(entry.db, store::Table::tasks, entry.name);
}
bool half_written(const Entry& entry) {
    return entry.name.starts_with('.') && entry.name.ends_with(".part") && entry.age > 2 * day;
}
bool half_removed(const Entry& entry) {
    return entry.name.ends_with(base::removed_ending);
}

// What no record knows may belong to a workspace that an older copy has taken the place of.
bool unknown_for_long(const Entry& entry) {
    return entry.age > 30 * day;
}

// "ID", "ID.index", and "ID.part" or "ID.removed" for a half one. The record says whether anything in a copy
// waits for the person or has yet to be listed.
bool copy_without_work(const Entry& entry) {
    if (half_removed(entry) || entry.name.ends_with(".part")) return true;
    const std::string id = entry.name.substr(0, entry.name.find('.'));
    const store::Record task = store::load_record(entry.db, store::Table::tasks, id);
    if (!task) return unknown_for_long(entry);
    const bool was_begun = base::member(*task, "checkpoint").is_string();
    return !base::flag(*task, "changesUnknown") && !base::flag(*task, "pendingMerge", was_begun);
}
bool files_of_a_deleted_chat(const Entry& entry) {
    return unknown_for_long(entry) && !store::conversation_exists(entry.db, entry.name);
}

// Each in the order in which it is asked for.
constexpr std::pair<const char*, Rule> rules[] = {
    {"run-settings", setup_of_a_run},
    {"gemini-run-homes", at_once},
    {"deleted-sign-ins", at_once},
    {"repository-views", at_once},
    {"sandboxes", copy_without_work},
    {"checkpoints", half_removed},
    {"tool-approvals", at_once},
    {"agent-requests", requests_of_no_run},
    {"program-probes", at_once},
    {"skill-runs", after_two_days},
    {"attachments/mobile", after_two_days},
    {"attachments/staging", after_two_days},
    {health::unfinished_folder, after_two_days},
    {"attachments/conversations", files_of_a_deleted_chat},
    {"attachments/imported", files_of_a_deleted_chat},
    {"", half_written},
};

std::vector<fs::path> find_left(const store::Profile& profile) {
    std::vector<fs::path> left;
    const std::int64_t now = base::now_seconds();
    const auto db = profile.workspace.lock();
    for (const auto& [folder, rule] : rules) {
        for (fs::path& path : base::entries_of(profile.folder / folder)) {
            struct stat status {};
            if (::lstat(path.c_str(), &status) != 0) continue;
            try {
                if (rule({path.filename().string(), now - status.st_mtim.tv_sec, *db}))
                    left.push_back(std::move(path));
            } catch (const Failure&) {
                // Its record cannot be read, so it may be needed.
            }
        }
    }
    return left;
}

}  // namespace

std::function<void(const std::stop_token&)> sweep(const store::Profile& profile) {
    return [folder = profile.folder, left = find_left(profile)](const std::stop_token& stop) {
        for (const fs::path& path : left) {
            if (stop.stop_requested()) return;
            base::remove_whole(path);
        }
        programs::retire_left(folder);
        restore_points::recover_after_crash(folder);
        health::remove_old_repair_files(folder, base::now_seconds());
    };
}

}  // namespace app

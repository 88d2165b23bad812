#include "app/stale_files.h"

#include <sys/stat.h>

#include "base/failure.h"
#include "base/files.h"
#include "base/time.h"
#include "programs/policy_folder.h"
#include "providers/claude/claude.h"
#include "restore_points/recovery.h"
#include "store/chats/conversations.h"
#include "store/health/backup_records.h"
#include "store/health/portable_copy.h"
#include "store/health/profile_files.h"
#include "store/health/temporary_file.h"
#include "store/records.h"
#include "vision/pictures.h"

namespace app {

namespace {

namespace fs = std::filesystem;

constexpr std::int64_t day = 86'400;

// Remembers since when files have had no record. Their age counts from then, not from their last change.
class OrphanAges {
  public:
    explicit OrphanAges(fs::path profile) : file_(std::move(profile) / "unknown-files.json") {
        try {
            earlier_ = base::parse_json(base::read_file(file_, 64 << 20)).value_or(Json::object());
        } catch (const std::exception&) {
            // Missing or unreadable: all files count as new.
        }
    }
    std::int64_t age(const fs::path& entry, std::int64_t now) {
        const std::string name = entry.lexically_relative(file_.parent_path());
        const std::int64_t since = base::integer(earlier_, name.c_str(), now);
        current_[name] = since;
        return now - since;
    }
    void save() const {
        try {
            if (current_ != earlier_) base::write_file(file_, base::serialize_json(current_));
        } catch (const std::exception&) {
            // The time then counts from the next start.
        }
    }

  private:
    fs::path file_;
    Json earlier_ = Json::object();  // at the last start
    Json current_ = Json::object();
};

struct Entry {
    fs::path path;
    std::string name;
    std::int64_t age;  // since its last change, in seconds
    std::int64_t now;
    store::Connection& db;
    OrphanAges& orphans;
    health::BackupRecords& backups;
};

// Whether an entry is no longer needed.
using Rule = bool (*)(const Entry& entry);

// For data of runs and deletions that ended with the app. It may contain unencrypted secrets, so it is
// deleted right away.
bool always(const Entry&) {
    return true;
}
bool is_from_earlier_process(const Entry& entry) {
    return !health::is_from_this_process(entry.name);
}
bool is_stale_run_setup(const Entry& entry) {
    return entry.name.starts_with("setup-") || entry.age > 2 * day;
}
bool is_older_than_two_days(const Entry& entry) {
    return entry.age > 2 * day;
}
bool is_stale_empty_folder(const Entry& entry) {
    std::error_code error;
    return is_older_than_two_days(entry) && fs::is_empty(entry.path, error) && !error;
}
// Entries are named after the run, with the prefix "vision-" for boards. Requests of existing runs are
// carried out first (agents/requests.h, vision/requests.h).
bool is_orphaned_request_folder(const Entry& entry) {
    constexpr std::string_view board_prefix = "vision-";
    const std::string run = entry.name.substr(entry.name.starts_with(board_prefix) ? board_prefix.size() : 0);
    return entry.age > 2 * day && !store::has_record(entry.db, store::Table::tasks, run);
}
bool is_unfinished_file(const Entry& entry) {
    return entry.name.starts_with('.') && entry.name.ends_with(".part") && entry.age > 2 * day;
}
bool is_partly_removed(const Entry& entry) {
    return entry.name.ends_with(base::removed_extension);
}
bool is_orphaned_record_list(const Entry& entry) {
    std::error_code error;
    return entry.path.extension() == health::record_list_extension &&
           !fs::exists(fs::path{entry.path}.replace_extension(), error) && !error && entry.age > 2 * day;
}

// For entries without a record. They may belong to a workspace that was replaced by an older backup, and to
// which the user may return.
bool is_long_orphaned(const Entry& entry) {
    return entry.orphans.age(entry.path, entry.now) > 30 * day &&
           !entry.backups.may_contain(health::record_id_of_folder(entry.path));
}

// Work copies are named "ID" and "ID.index", or "ID.part" and "ID.removed" if incomplete. The task's record
// tells whether a copy has changes that wait for the user or are not listed yet.
bool is_unneeded_work_copy(const Entry& entry) {
    if (is_partly_removed(entry) || entry.name.ends_with(".part")) return true;
    const store::Record task =
        store::load_record_strict(entry.db, store::Table::tasks, health::record_id_of_folder(entry.path));
    if (!task) return is_long_orphaned(entry);
    const bool has_checkpoint = base::member(*task, "checkpoint").is_string();
    return !base::flag(*task, "changesUnknown") && !base::flag(*task, "pendingMerge", has_checkpoint);
}
// Whether the entry is a Claude program from an earlier version of the app, or an abandoned partial download.
bool is_old_claude_release(const Entry& entry) {
    if (!entry.name.starts_with("claude-auth-")) return false;
    const fs::path profile = entry.path.parent_path().parent_path();
    std::error_code error;
    return entry.path != providers::claude_release_folder(profile) ||
           (entry.age > 2 * day && fs::exists(entry.path / "claude.part", error));
}
bool belongs_to_deleted_chat(const Entry& entry) {
    return !store::conversation_exists(entry.db, entry.name) && is_long_orphaned(entry);
}

bool is_orphaned_media_file(const Entry& entry) {
    return !store::has_record(entry.db, store::Table::attachments, health::record_id_of_folder(entry.path)) &&
           is_long_orphaned(entry);
}

// Thumbnails are created again when needed.
bool is_orphaned_thumbnail(const Entry& entry) {
    return !store::has_record(entry.db, store::Table::attachments, health::record_id_of_folder(entry.path));
}

// A browser folder includes sign-ins. They are available again if the user restores a backup that has the
// agent.
bool is_orphaned_browser(const Entry& entry) {
    return !store::has_record(entry.db, store::Table::agents, entry.name) && is_long_orphaned(entry);
}

// Restoring a backup with the picture's board brings the picture back (vision/pictures.h).
bool was_removed_long_ago(const Entry& entry) {
    return entry.orphans.age(entry.path, entry.now) > 30 * day;
}

// Folders of the profile with the rule for their entries, in the order in which they are checked.
constexpr std::pair<const char*, Rule> rules[] = {
    {"run-settings", is_stale_run_setup},
    {"gemini-run-homes", always},
    {"deleted-sign-ins", always},
    {"repository-views", always},
    {"sandboxes", is_unneeded_work_copy},
    {"checkpoints", is_partly_removed},
    {"tool-approvals", always},
    {"agent-requests", is_orphaned_request_folder},
    {"program-probes", always},
    {"work-programs", is_stale_empty_folder},  // programs::remove_stale_policy_folders() handles the others
    {"skill-runs", is_older_than_two_days},
    {"tools", is_old_claude_release},
    {"attachments/mobile", is_older_than_two_days},
    {"attachments/staging", is_older_than_two_days},
    {"browser-pane/unfinished", always},
    {"browser-pane/browser", is_orphaned_browser},
    {"browser", is_orphaned_browser},
    {"backups", is_orphaned_record_list},
    {"backups", is_unfinished_file},
    {health::unfinished_folder, is_from_earlier_process},
    {health::fallback_unfinished_folder, is_from_earlier_process},
    {"unfinished-copies", always},  // used by earlier versions
    {"attachments/conversations", belongs_to_deleted_chat},
    {"attachments/imported", belongs_to_deleted_chat},
    {"promotion-media/assets", is_orphaned_media_file},
    {"promotion-media/small", is_orphaned_thumbnail},
    {"promotion-media/imports", always},
    {"promotion-media/jobs", always},
    {"promotion-downloads", always},
    {"vision", is_unfinished_file},
    {"vision-removed", was_removed_long_ago},
    {"", is_unfinished_file},
};

std::vector<fs::path> find_stale_files(const store::Profile& profile) {
    std::vector<fs::path> stale_files;
    const std::int64_t now = base::now_seconds();
    OrphanAges orphans{profile.folder};
    health::BackupRecords backups{profile.folder};
    const auto db = profile.workspace.lock();
    for (const auto& [folder, rule] : rules) {
        for (fs::path& path : base::entries_of(profile.folder / folder)) {
            struct stat status {};
            if (::lstat(path.c_str(), &status) != 0) continue;
            try {
                if (rule({path, path.filename(), now - status.st_mtim.tv_sec, now, *db, orphans, backups}))
                    stale_files.push_back(std::move(path));
            } catch (const Failure&) {
                // Its record is unreadable, so it may still be needed.
            }
        }
    }
    orphans.save();
    return stale_files;
}

}  // namespace

std::function<void(const std::stop_token&)> stale_file_cleanup(const store::Profile& profile) {
    return
        [&profile, folder = profile.folder, stale = find_stale_files(profile)](const std::stop_token& stop) {
            health::remove_unfinished_exports(folder);
            for (const fs::path& path : stale) {
                if (stop.stop_requested()) return;
                base::remove_recursively(path);
            }
            vision::release_leftover_pictures(*profile.workspace.lock(), folder);
            programs::remove_stale_policy_folders(folder);
            restore_points::recover_after_crash(folder);
            health::remove_old_repair_files(folder, base::now_seconds());
        };
}

}  // namespace app

#include "app/sweep.h"

#include <sys/stat.h>

#include "base/failure.h"
#include "base/files.h"
#include "base/time.h"
#include "programs/policy_folder.h"
#include "providers/claude/claude.h"
#include "restore_points/recovery.h"
#include "store/chats/conversations.h"
#include "store/health/files_of_copies.h"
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
class Unknown {
  public:
    explicit Unknown(fs::path profile) : file_(std::move(profile) / "unknown-files.json") {
        try {
            noted_ = base::read_json(base::read_file(file_, 64 << 20)).value_or(Json::object());
        } catch (const std::exception&) {
            // Missing or unreadable: all files count as new.
        }
    }
    std::int64_t age(const fs::path& entry, std::int64_t now) {
        const std::string name = entry.lexically_relative(file_.parent_path());
        const std::int64_t since = base::integer(noted_, name.c_str(), now);
        found_[name] = since;
        return now - since;
    }
    void save() const {
        try {
            if (found_ != noted_) base::write_file(file_, base::write_json(found_));
        } catch (const std::exception&) {
            // The time then counts from the next start.
        }
    }

  private:
    fs::path file_;
    Json noted_ = Json::object();  // at the last start
    Json found_ = Json::object();
};

struct Entry {
    fs::path path;
    std::string name;
    std::int64_t age;  // since its last change, in seconds
    std::int64_t now;
    store::Connection& db;
    Unknown& unknown;
    health::Copies& copies;
};

// Whether an entry is no longer needed.
using Rule = bool (*)(const Entry& entry);

// For data of runs and deletions that ended with the app. It may contain unencrypted secrets, so it is
// deleted right away.
bool at_once(const Entry&) {
    return true;
}
bool unless_being_made(const Entry& entry) {
    return !health::is_being_made(entry.name);
}
bool setup_of_a_run(const Entry& entry) {
    return entry.name.starts_with("setup-") || entry.age > 2 * day;
}
bool after_two_days(const Entry& entry) {
    return entry.age > 2 * day;
}
bool left_empty(const Entry& entry) {
    std::error_code error;
    return after_two_days(entry) && fs::is_empty(entry.path, error) && !error;
}
// Entries are named after the run, with the prefix "vision-" for boards. Requests of existing runs are
// carried out first (agents/requests.h, vision/requests.h).
bool requests_of_no_run(const Entry& entry) {
    constexpr std::string_view of_boards = "vision-";
    const std::string run = entry.name.substr(entry.name.starts_with(of_boards) ? of_boards.size() : 0);
    return entry.age > 2 * day && !store::has_record(entry.db, store::Table::tasks, run);
}
bool half_written(const Entry& entry) {
    return entry.name.starts_with('.') && entry.name.ends_with(".part") && entry.age > 2 * day;
}
bool half_removed(const Entry& entry) {
    return entry.name.ends_with(base::removed_ending);
}
bool note_of_no_copy(const Entry& entry) {
    std::error_code error;
    return entry.path.extension() == health::note_of_files &&
           !fs::exists(fs::path{entry.path}.replace_extension(), error) && !error && entry.age > 2 * day;
}

// For entries without a record. They may belong to a workspace that was replaced by an older backup, and to
// which the user may return.
bool unknown_for_long(const Entry& entry) {
    return entry.unknown.age(entry.path, entry.now) > 30 * day &&
           !entry.copies.may_know(health::record_of_folder(entry.path));
}

// Work copies are named "ID" and "ID.index", or "ID.part" and "ID.removed" if incomplete. The task's record
// tells whether a copy has changes that wait for the user or are not listed yet.
bool copy_without_work(const Entry& entry) {
    if (half_removed(entry) || entry.name.ends_with(".part")) return true;
    const store::Record task =
        store::load_needed(entry.db, store::Table::tasks, health::record_of_folder(entry.path));
    if (!task) return unknown_for_long(entry);
    const bool was_begun = base::member(*task, "checkpoint").is_string();
    return !base::flag(*task, "changesUnknown") && !base::flag(*task, "pendingMerge", was_begun);
}
// Whether the entry is a Claude program from an earlier version of the app, or an abandoned partial download.
bool release_of_no_account(const Entry& entry) {
    if (!entry.name.starts_with("claude-auth-")) return false;
    const fs::path profile = entry.path.parent_path().parent_path();
    std::error_code error;
    return entry.path != providers::folder_of_claude_release(profile) ||
           (entry.age > 2 * day && fs::exists(entry.path / "claude.part", error));
}
bool files_of_a_deleted_chat(const Entry& entry) {
    return !store::conversation_exists(entry.db, entry.name) && unknown_for_long(entry);
}

bool file_of_no_media(const Entry& entry) {
    return !store::has_record(entry.db, store::Table::attachments, health::record_of_folder(entry.path)) &&
           unknown_for_long(entry);
}

// Thumbnails are created again when needed.
bool small_picture_of_no_media(const Entry& entry) {
    return !store::has_record(entry.db, store::Table::attachments, health::record_of_folder(entry.path));
}

// A browser folder includes sign-ins. They are available again if the user restores a backup that has the
// agent.
bool browser_of_no_agent(const Entry& entry) {
    return !store::has_record(entry.db, store::Table::agents, entry.name) && unknown_for_long(entry);
}

// Restoring a backup with the picture's board brings the picture back (vision/pictures.h).
bool picture_removed_long_ago(const Entry& entry) {
    return entry.unknown.age(entry.path, entry.now) > 30 * day;
}

// Folders of the profile with the rule for their entries, in the order in which they are checked.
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
    {"work-programs", left_empty},  // programs::retire_left() handles the others
    {"skill-runs", after_two_days},
    {"tools", release_of_no_account},
    {"attachments/mobile", after_two_days},
    {"attachments/staging", after_two_days},
    {"browser-pane/unfinished", at_once},
    {"browser-pane/browser", browser_of_no_agent},
    {"browser", browser_of_no_agent},
    {"backups", note_of_no_copy},
    {"backups", half_written},
    {health::unfinished_folder, unless_being_made},
    {health::unfinished_beside_folder, unless_being_made},
    {"unfinished-copies", at_once},  // used by earlier versions
    {"attachments/conversations", files_of_a_deleted_chat},
    {"attachments/imported", files_of_a_deleted_chat},
    {"promotion-media/assets", file_of_no_media},
    {"promotion-media/small", small_picture_of_no_media},
    {"promotion-media/imports", at_once},
    {"promotion-media/jobs", at_once},
    {"promotion-downloads", at_once},
    {"vision", half_written},
    {"vision-removed", picture_removed_long_ago},
    {"", half_written},
};

std::vector<fs::path> find_left(const store::Profile& profile) {
    std::vector<fs::path> left;
    const std::int64_t now = base::now_seconds();
    Unknown unknown{profile.folder};
    health::Copies copies{profile.folder};
    const auto db = profile.workspace.lock();
    for (const auto& [folder, rule] : rules) {
        for (fs::path& path : base::entries_of(profile.folder / folder)) {
            struct stat status {};
            if (::lstat(path.c_str(), &status) != 0) continue;
            try {
                if (rule({path, path.filename(), now - status.st_mtim.tv_sec, now, *db, unknown, copies}))
                    left.push_back(std::move(path));
            } catch (const Failure&) {
                // Its record is unreadable, so it may still be needed.
            }
        }
    }
    unknown.save();
    return left;
}

}  // namespace

std::function<void(const std::stop_token&)> sweep(const store::Profile& profile) {
    return [&profile, folder = profile.folder, left = find_left(profile)](const std::stop_token& stop) {
        health::remove_half_exports(folder);
        for (const fs::path& path : left) {
            if (stop.stop_requested()) return;
            base::remove_whole(path);
        }
        vision::release_left_pictures(*profile.workspace.lock(), folder);
        programs::retire_left(folder);
        restore_points::recover_after_crash(folder);
        health::remove_old_repair_files(folder, base::now_seconds());
    };
}

}  // namespace app

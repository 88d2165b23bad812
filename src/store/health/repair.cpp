#include "store/health/repair.h"

#include "base/failure.h"
#include "base/members.h"
#include "base/time.h"
#include "store/disk_space.h"
#include "store/health/backup_preview.h"
#include "store/health/backup_reader.h"
#include "store/health/database_files.h"
#include "store/health/first_page.h"
#include "store/health/profile_files.h"
#include "store/health/recovery.h"
#include "store/settings_rows.h"

namespace health {

namespace {

namespace fs = std::filesystem;
using store::Connection;

std::vector<fs::path> backups_without(const fs::path& profile, const fs::path& one) {
    std::vector<fs::path> backups;
    for (const FoundFile& backup : all_backups(backups_folder(profile))) {
        if (backup.path.filename() != one.filename()) backups.push_back(backup.path);
    }
    return backups;
}

// Throws FullDisk if `work` fails on a full disk, because its own error would suggest another problem.
template <class Work>
auto or_report_full_disk(const fs::path& folder, Work&& work) {
    try {
        return work();
    } catch (const Failure&) {
        if (!store::has_disk_space(folder, 0)) throw FullDisk{};
        throw;
    }
}

// Returns the report. The file is complete by then.
Json rebuild_into(const fs::path& file, Connection& damaged, const std::vector<fs::path>& backups,
                  OnUnreadable on_unreadable) {
    Connection copy = base::or_fail("Cannot create the repaired copy", [&] {
        return Connection{file, Connection::read_write};
    });
    base::or_fail("Cannot configure a standalone repaired copy",
                  [&] { copy.run_script("PRAGMA journal_mode=DELETE; PRAGMA synchronous=FULL"); });
    Json report = rebuild(damaged, copy, backups, on_unreadable);
    const std::vector<std::string> found = base::or_fail("The repaired copy cannot be checked", [&] {
        return check_results(copy, "PRAGMA integrity_check(1)");
    });
    if (found != std::vector<std::string>{"ok"})
        throw Failure{"The repaired copy did not pass its check; nothing was changed"};
    base::or_fail("Cannot finish the repaired copy", [&] { copy.run_script("VACUUM"); });
    return report;
}

// Stores the report in the repaired workspace, where the user reads it after the restart.
void save_report(const fs::path& copy, const Json& report) {
    Json row = base::members(report, {"missing", "mayLackMore", "fromBackup", "agentsFromBackup"});
    row.update({{"id", store::repair_report}, {"at", base::now_seconds()}});
    Connection{copy, Connection::read_write}.run("INSERT OR REPLACE INTO settings(id,payload) VALUES(?1,?2)",
                                                 store::repair_report, store::Blob{store::seal_payload(row)});
}

void remove_copy(const fs::path& copy) {
    std::error_code ignored;
    for (const char* const suffix : {"", "-journal", "-wal", "-shm"})
        fs::remove(with_suffix(copy, suffix), ignored);
}

Json rebuild_from(const fs::path& file, const fs::path& profile, OnUnreadable on_unreadable) {
    const fs::path copy = profile / repaired_file;
    remove_copy(copy);
    try {
        return or_report_full_disk(profile, [&] {
            Connection damaged = open_for_check(file);
            Json report = rebuild_into(copy, damaged, backups_without(profile, ""), on_unreadable);
            save_report(copy, report);
            return report;
        });
    } catch (const Failure&) {
        remove_copy(copy);
        throw;
    }
}

// Also tries new first pages: a damaged one makes all other pages unreadable.
Json rebuild_with_any_first_page(const fs::path& profile) {
    constexpr OnUnreadable on_unreadable = OnUnreadable::skip;
    try {
        return rebuild_from(profile / workspace_file, profile, on_unreadable);
    } catch (const FullDisk&) {
        throw;
    } catch (const Failure&) {
        for (const FirstPage part : {FirstPage::header, FirstPage::whole}) {
            try {
                return rebuild_from(copy_with_new_first_page(profile, part)->path(), profile, on_unreadable);
            } catch (const FullDisk&) {
                throw;
            } catch (const Failure&) {
                // The first error is reported.
            }
        }
        throw;
    }
}

// Returns nullopt if the workspace was written to meanwhile.
std::optional<Json> prepare_repair(const fs::path& profile, OnUnreadable on_unreadable, DatabaseUse use) {
    const Json source = fingerprint_files(profile, use);
    std::error_code ignored;
    fs::remove(profile / manifest_file, ignored);
    const bool may_replace_first_page = on_unreadable == OnUnreadable::skip && use == DatabaseUse::closed;
    const Json report = may_replace_first_page
                            ? rebuild_with_any_first_page(profile)
                            : rebuild_from(profile / workspace_file, profile, on_unreadable);
    if (fingerprint_files(profile, use) != source) return std::nullopt;
    base::or_fail("Cannot mark the repair as ready", [&] { mark_ready(profile, source); });
    return report;
}

}  // namespace

Json repair_workspace(const fs::path& profile, OnUnreadable on_unreadable, DatabaseUse use) {
    // An open workspace is written to now and then, even if nobody works in it.
    for (int tries = use == DatabaseUse::open ? 5 : 1; tries > 0; --tries) {
        if (const auto report = prepare_repair(profile, on_unreadable, use)) return *report;
    }
    throw Failure{"The source changed during repair; no replacement was scheduled"};
}

Json repair_backup(const fs::path& profile, const std::string& filename) {
    const fs::path damaged = find_backup(profile, filename);
    const fs::path folder = writable_backups_folder(damaged.parent_path());
    const auto repaired =
        base::or_fail("Cannot create the repaired copy", [&] { return unfinished_copy(profile); });
    Json report = or_report_full_disk(folder, [&] {
        const BackupReader reader{damaged};
        return rebuild_into(repaired->path(), *reader, backups_without(profile, damaged), OnUnreadable::skip);
    });
    const std::string name = new_name(name_prefix_by_size(repaired->path(), "workspace-manual-"), ".sqlite3");
    fs::last_write_time(repaired->path(), fs::last_write_time(damaged));  // keeps the date of its contents
    repaired->publish(folder / name);
    report["filename"] = name;
    return report;
}

}  // namespace health

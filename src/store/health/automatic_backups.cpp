#include "store/health/automatic_backups.h"

#include <algorithm>
#include <fcntl.h>
#include <unistd.h>

#include "archives/archives.h"
#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/text.h"
#include "base/time.h"
#include "platform/low_priority.h"
#include "store/damage.h"
#include "store/health/backup_preview.h"
#include "store/health/backup_reader.h"
#include "store/health/backup_records.h"
#include "store/health/copies.h"
#include "store/health/database_files.h"
#include "store/health/profile_files.h"
#include "store/online_copy.h"
#include "store/records.h"
#include "store/settings.h"

namespace health {

namespace {

namespace fs = std::filesystem;

constexpr const char* invalid_policy = "Invalid backup settings";
constexpr std::int64_t hour = 3600;

// Lists the temporary files in use, so that after a kill exactly these are removed.
class TemporaryFileList {
  public:
    explicit TemporaryFileList(fs::path folder) : folder_(std::move(folder)), file_(folder_ / ".unfinished") {
        std::error_code missing;
        if (!fs::exists(file_, missing)) return;
        const std::string names = base::read_file(file_, 4096, false);
        for (const std::string_view name : base::split(names, '\n')) {
            std::error_code ignored;
            if (name.starts_with(".tmp") && name.find('/') == std::string_view::npos)
                fs::remove(folder_ / name, ignored);
        }
    }
    ~TemporaryFileList() {
        std::error_code ignored;
        fs::remove(file_, ignored);
    }
    TemporaryFileList(const TemporaryFileList&) = delete;

    fs::path new_file() {
        const std::string name = temporary_name();
        names_ += name + '\n';
        base::write_file(file_, names_);
        return folder_ / name;
    }

  private:
    fs::path folder_;
    fs::path file_;
    std::string names_;
};

bool is_large(const fs::path& file) {
    store::Connection db = base::or_fail("Cannot open backup database", [&] {
        return store::Connection{file, store::Connection::read_only};
    });
    return base::or_fail("Cannot measure the workspace", [&] { return size_of(db); }) > max_backup_bytes;
}

void write_archive(const fs::path& snapshot, TemporaryFile& archive, const std::stop_token& stop) {
    const base::Descriptor content{::open(snapshot.c_str(), O_RDONLY | O_CLOEXEC)};
    if (!content) throw Failure{"Cannot read snapshot"};
    constexpr int fastest = 1;
    base::or_fail("Cannot compress backup", [&] {
        archives::module().pack(content.get(), workspace_file, fastest, archive.file(), stop);
    });
}

void verify_or_remove(const fs::path& backup, const std::stop_token& stop) {
    try {
        const BackupReader reader{backup, stop};
        verify_backup(*reader);
    } catch (...) {
        std::error_code ignored;
        fs::remove(backup, ignored);
        throw;
    }
}

fs::path make_backup(const fs::path& workspace, const std::stop_token& stop) {
    const fs::path folder = backups_folder(workspace.parent_path());
    base::or_fail("Cannot create backup directory", [&] { base::make_private_folder(folder); });
    require_disk_space(folder, 2 * fs::file_size(workspace));  // for the archive, too
    TemporaryFileList temporary_files{folder};
    const auto temporary = [&](const char* error_message) {
        return base::or_fail(error_message,
                             [&] { return std::make_unique<TemporaryFile>(temporary_files.new_file()); });
    };
    const auto snapshot = temporary("Cannot create backup snapshot");
    const auto end_when_stopped = [&] {
        if (stop.stop_requested()) throw Failure{"Stopped"};
    };
    store::copy_workspace(workspace, snapshot->path(), end_when_stopped,
                          {.open = "Cannot open backup snapshot",
                           .begin = "Cannot begin consistent backup",
                           .copy = "Cannot finish consistent backup",
                           .finish = "Cannot finish standalone snapshot"});
    const fs::path backup = folder / (new_name("workspace-auto-", ".zip"));
    platform::run_at_low_priority([&] {
        {
            const BackupReader reader{snapshot->path(), stop};
            verify_backup(*reader);
            base::or_fail("Cannot finish consistent backup",
                          [&] { write_record_list(workspace.parent_path(), *reader, backup, stop); });
        }
        const auto archive = temporary("Cannot create compressed backup");
        write_archive(snapshot->path(), *archive, stop);
        base::or_fail("Cannot publish backup", [&] { archive->publish(backup); });
        verify_or_remove(backup, stop);
    });
    return backup;
}

fs::path resolve_inside(const fs::path& folder, const fs::path& backup, const char* error_message,
                        const char* outside_message) {
    const fs::path resolved = base::or_fail(error_message, [&] { return fs::canonical(backup); });
    if (resolved.parent_path() != folder) throw Failure{outside_message};
    return resolved;
}

void remove_oldest(const fs::path& backup, std::uint64_t keep, const std::stop_token& stop) {
    const fs::path folder =
        base::or_fail("Cannot verify backup directory", [&] { return fs::canonical(backup.parent_path()); });
    const fs::path created =
        resolve_inside(folder, backup, "Cannot verify new backup", "New backup escaped its directory");
    std::vector<fs::path> copies{created};
    bool is_listed = false;
    for (const FoundFile& found : automatic_backups(folder)) {
        const fs::path path =
            resolve_inside(folder, found.path, "Cannot verify old backup", "Backup escaped its directory");
        if (path == created) {
            is_listed = true;
        } else {
            copies.push_back(path);
        }
    }
    if (!is_listed) throw Failure{"New automatic backup is missing; old copies were kept"};
    for (const fs::path& old : removable_backups(copies, keep, stop))
        base::or_fail("Cannot remove oldest automatic backup", [&] { fs::remove(old); });
}

// Ignores backups dated in the future.
std::optional<std::int64_t> newest_backup(const fs::path& folder, std::int64_t now) {
    for (const FoundFile& found : automatic_backups(folder)) {
        if (found.time <= now) return found.time;
    }
    return std::nullopt;
}

}  // namespace

BackupPolicy read_backup_policy(const Json& stored) {
    if (stored.is_null()) return {};
    const auto member = [&](const char* name, std::size_t index) -> const Json& {
        if (stored.is_array() && stored.size() == 3) return stored[index];
        return base::member(stored, name);
    };
    const Json& enabled = member("enabled", 0);
    const Json& interval = member("intervalHours", 1);
    const Json& keep = member("keep", 2);
    if (!enabled.is_boolean() || !interval.is_number_unsigned() || !keep.is_number_unsigned())
        throw Failure{invalid_policy};
    const BackupPolicy policy{enabled.get<bool>(), interval.get<std::uint64_t>(), keep.get<std::uint64_t>()};
    if (policy.interval_hours < 1 || policy.interval_hours > 168 || policy.keep < 1 || policy.keep > 100)
        throw Failure{"Choose 1–168 hours and 1–100 copies"};
    return policy;
}

Json serialize_backup_policy(const BackupPolicy& policy) {
    return {{"enabled", policy.enabled}, {"intervalHours", policy.interval_hours}, {"keep", policy.keep}};
}

Json make_due_backup(store::Workspace& workspace, const std::stop_token& stop) {
    const auto policy = [&] {
        const auto db = workspace.lock();
        const store::Record stored =
            store::load_record_strict(*db, store::Table::settings, "automatic-backups");
        if (stored && stored->is_null()) throw Failure{invalid_policy};
        return read_backup_policy(stored ? *stored : Json());
    }();
    if (!policy.enabled) return {{"status", "disabled"}};
    const auto interval = static_cast<std::int64_t>(policy.interval_hours) * hour;
    const std::int64_t now = base::now_seconds();
    const auto last = newest_backup(backups_folder(workspace.file().parent_path()), now);
    if (last && now - *last < interval)
        return {{"status", "ok"}, {"lastAt", *last}, {"nextAt", *last + interval}};

    store::back_up_local_state(*workspace.lock());
    if (is_large(workspace.file())) {
        const auto is_recent = [&](const FoundFile& copy) {
            return copy.time <= now && now - copy.time < interval;
        };
        if (std::ranges::none_of(large_copies(backups_folder(workspace.file().parent_path())), is_recent))
            make_large_copy(workspace.file(), stop);
        throw Failure{"The workspace is larger than the 2 GiB backup limit"};
    }
    fs::path backup;
    or_report_damage(workspace.file(), stop, [&] { backup = make_backup(workspace.file(), stop); });
    platform::run_at_low_priority([&] { remove_oldest(backup, policy.keep, stop); });
    const std::int64_t created_at = base::now_seconds();
    std::error_code error;
    const std::uintmax_t bytes = fs::file_size(backup, error);
    return {{"status", "ok"},
            {"lastAt", created_at},
            {"bytes", error ? 0 : bytes},
            {"nextAt", created_at + interval}};
}

AutomaticBackups::AutomaticBackups(store::Workspace& workspace) : workspace_(workspace) {
    background_.once([this](const std::stop_token& stop) {
        while (base::wait(run_if_due(stop), stop)) {
        }
    });
}

Json AutomaticBackups::status() {
    const std::lock_guard lock{mutex_};
    return status_;
}

// Returns the time until the next check.
std::chrono::seconds AutomaticBackups::run_if_due(const std::stop_token& stop) {
    constexpr std::chrono::seconds after_failures[] = {std::chrono::minutes{1}, std::chrono::minutes{5},
                                                       std::chrono::minutes{15}, std::chrono::minutes{30},
                                                       std::chrono::minutes{60}};
    Json status;
    try {
        status = make_due_backup(workspace_, stop);
        failures_ = 0;
    } catch (const std::exception& failure) {
        const bool has_damage = store::has_detected_damage(workspace_.file());
        status = {{"status", "error"},
                  {"error", has_damage ? store::damage_failure : failure.what()},
                  {"at", base::now_seconds()}};
        failures_ = std::min<unsigned>(failures_ + 1, std::size(after_failures) - 1);
    }
    const std::lock_guard lock{mutex_};
    status_ = std::move(status);
    return after_failures[failures_];
}

}  // namespace health

#include "store/health/backup_records.h"

#include <algorithm>
#include <set>

#include "base/failure.h"
#include "base/files.h"
#include "base/text.h"
#include "store/health/backup_preview.h"
#include "store/health/backup_reader.h"
#include "store/health/database_files.h"
#include "store/health/profile_files.h"

namespace health {

namespace {

namespace fs = std::filesystem;

bool has_any_record(store::Connection& workspace, std::string_view record) {
    return workspace
        .query(
            "SELECT 1 FROM conversations WHERE id=?1 UNION ALL SELECT 1 FROM tasks WHERE id=?1 "
            "UNION ALL SELECT 1 FROM attachments WHERE id=?1 UNION ALL SELECT 1 FROM agents WHERE id=?1",
            record)
        .next();
}

fs::path record_list_file(fs::path archive) {
    return archive += record_list_extension;
}

constexpr std::size_t max_list_bytes = 16 << 20;
constexpr std::string_view intact_mark = "all records open";
constexpr std::string_view damaged_mark = "some records are broken";

// SQLite's own checks don't open the records.
bool can_open_all_records(store::Connection& copy, const std::stop_token& stop) {
    try {
        check_all_records(copy, stop);
        return true;
    } catch (const Failure&) {
        if (stop.stop_requested()) throw;
        return false;
    }
}

bool is_copy_intact(const fs::path& copy, const std::stop_token& stop) {
    try {
        const std::string list = base::read_file(record_list_file(copy), max_list_bytes);
        const std::string_view first = std::string_view{list}.substr(0, list.find('\n'));
        if (first == intact_mark || first == damaged_mark) return first == intact_mark;
    } catch (const std::exception&) {
        // Without such a list, the copy itself is checked.
    }
    try {
        const BackupReader reader{copy, stop};
        return can_open_all_records(*reader, stop);
    } catch (const FullDisk&) {
        throw;
    } catch (const Failure&) {
        if (stop.stop_requested()) throw;
        return false;
    }
}

// Whether the backups are on a disk that is currently unplugged.
bool is_disk_unplugged(const fs::path& folder) {
    std::error_code error;
    return fs::is_symlink(fs::symlink_status(folder, error)) && !fs::exists(folder, error);
}

}  // namespace

std::string record_id_of_folder(const fs::path& folder) {
    const std::string name = folder.filename();
    return name.substr(0, name.find('.'));
}

void write_record_list(const fs::path& profile, store::Connection& workspace, const fs::path& archive,
                       const std::stop_token& stop) {
    std::string list = std::string{can_open_all_records(workspace, stop) ? intact_mark : damaged_mark} + '\n';
    for (const char* const parent : folders_of_records) {
        for (const fs::path& folder : base::entries_of(profile / parent)) {
            const std::string record = record_id_of_folder(folder);
            if (has_any_record(workspace, record)) list += record + '\n';
        }
    }
    base::write_file(record_list_file(archive), list);
}

std::vector<fs::path> removable_backups(const std::vector<fs::path>& newest_first, std::size_t kept,
                                        const std::stop_token& stop) {
    if (newest_first.size() <= kept) return {};
    std::vector<fs::path> removable{newest_first.begin() + static_cast<std::ptrdiff_t>(kept),
                                    newest_first.end()};
    const auto newest_intact =
        std::ranges::find_if(newest_first, [&](const fs::path& copy) { return is_copy_intact(copy, stop); });
    if (newest_intact != newest_first.end()) std::erase(removable, *newest_intact);
    return removable;
}

// A plain copy is queried directly. For an archive, the ids in its record list are used.
struct BackupRecords::Copy {
    std::unique_ptr<BackupReader> plain;
    std::set<std::string, std::less<>> listed;
};

BackupRecords::BackupRecords(fs::path profile) : profile_(std::move(profile)) {}
BackupRecords::~BackupRecords() = default;

void BackupRecords::open() {
    is_open_ = true;
    is_incomplete_ = is_disk_unplugged(backups_folder(profile_));
    for (const FoundFile& found : all_backups(backups_folder(profile_))) {
        try {
            Copy copy;
            if (found.path.extension() == ".zip") {
                const std::string listed = base::read_file(record_list_file(found.path), max_list_bytes);
                for (const std::string_view record : base::split(listed, '\n'))
                    copy.listed.emplace(record);
            } else {
                copy.plain = std::make_unique<BackupReader>(found.path);
                has_any_record(**copy.plain, "");
            }
            copies_.push_back(std::move(copy));
        } catch (const std::exception&) {
            is_incomplete_ = true;
        }
    }
}

bool BackupRecords::may_contain(std::string_view record) {
    if (!is_open_) open();
    return is_incomplete_ || std::ranges::any_of(copies_, [&](const Copy& copy) {
               return copy.plain ? has_any_record(**copy.plain, record) : copy.listed.contains(record);
           });
}

}  // namespace health

#include "store/health/files_of_copies.h"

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

bool knows(store::Connection& workspace, std::string_view record) {
    return workspace
        .query(
            "SELECT 1 FROM conversations WHERE id=?1 UNION ALL SELECT 1 FROM tasks WHERE id=?1 "
            "UNION ALL SELECT 1 FROM attachments WHERE id=?1 UNION ALL SELECT 1 FROM agents WHERE id=?1",
            record)
        .next();
}

fs::path note_of(fs::path archive) {
    return archive += note_of_files;
}

constexpr std::size_t longest_note = 16 << 20;
constexpr std::string_view is_whole = "all records open";
constexpr std::string_view is_not_whole = "some records are broken";

// SQLite's own checks don't open the records.
bool do_all_open(store::Connection& copy, const std::stop_token& stop) {
    try {
        check_all_records(copy, stop);
        return true;
    } catch (const Failure&) {
        if (stop.stop_requested()) throw;
        return false;
    }
}

bool is_copy_whole(const fs::path& copy, const std::stop_token& stop) {
    try {
        const std::string note = base::read_file(note_of(copy), longest_note);
        const std::string_view first = std::string_view{note}.substr(0, note.find('\n'));
        if (first == is_whole || first == is_not_whole) return first == is_whole;
    } catch (const std::exception&) {
        // Without such a note, the copy itself is checked.
    }
    try {
        const BackupReader reader{copy, stop};
        return do_all_open(*reader, stop);
    } catch (const FullDisk&) {
        throw;
    } catch (const Failure&) {
        if (stop.stop_requested()) throw;
        return false;
    }
}

// Whether the backups are on a disk that is currently unplugged.
bool is_away(const fs::path& folder) {
    std::error_code error;
    return fs::is_symlink(fs::symlink_status(folder, error)) && !fs::exists(folder, error);
}

}  // namespace

std::string record_of_folder(const fs::path& folder) {
    const std::string name = folder.filename();
    return name.substr(0, name.find('.'));
}

void note_files(const fs::path& profile, store::Connection& workspace, const fs::path& archive,
                const std::stop_token& stop) {
    std::string known = std::string{do_all_open(workspace, stop) ? is_whole : is_not_whole} + '\n';
    for (const char* const place : folders_of_records) {
        for (const fs::path& folder : base::entries_of(profile / place)) {
            const std::string record = record_of_folder(folder);
            if (knows(workspace, record)) known += record + '\n';
        }
    }
    base::write_file(note_of(archive), known);
}

std::vector<fs::path> not_needed(const std::vector<fs::path>& newest_first, std::size_t kept,
                                 const std::stop_token& stop) {
    if (newest_first.size() <= kept) return {};
    std::vector<fs::path> gone{newest_first.begin() + static_cast<std::ptrdiff_t>(kept), newest_first.end()};
    const auto whole =
        std::ranges::find_if(newest_first, [&](const fs::path& copy) { return is_copy_whole(copy, stop); });
    if (whole != newest_first.end()) std::erase(gone, *whole);
    return gone;
}

// A plain copy is queried directly. For an archive, the ids in its note are used.
struct Copies::Copy {
    std::unique_ptr<BackupReader> plain;
    std::set<std::string, std::less<>> noted;
};

Copies::Copies(fs::path profile) : profile_(std::move(profile)) {}
Copies::~Copies() = default;

void Copies::open() {
    is_open_ = true;
    lacks_some_ = is_away(folder_of_copies(profile_));
    for (const FoundFile& found : all_backups(folder_of_copies(profile_))) {
        try {
            Copy copy;
            if (found.path.extension() == ".zip") {
                const std::string noted = base::read_file(note_of(found.path), longest_note);
                for (const std::string_view record : base::split(noted, '\n'))
                    copy.noted.emplace(record);
            } else {
                copy.plain = std::make_unique<BackupReader>(found.path);
                knows(**copy.plain, "");
            }
            copies_.push_back(std::move(copy));
        } catch (const std::exception&) {
            lacks_some_ = true;
        }
    }
}

bool Copies::may_know(std::string_view record) {
    if (!is_open_) open();
    return lacks_some_ || std::ranges::any_of(copies_, [&](const Copy& copy) {
               return copy.plain ? knows(**copy.plain, record) : copy.noted.contains(record);
           });
}

}  // namespace health

#include "store/health/files_of_copies.h"

#include <algorithm>
#include <set>

#include "base/failure.h"
#include "base/files.h"
#include "base/text.h"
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

// Backups may lie on a disk that is not there at the moment.
bool is_away(const fs::path& folder) {
    std::error_code error;
    return fs::is_symlink(fs::symlink_status(folder, error)) && !fs::exists(folder, error);
}

}  // namespace

std::string record_of_folder(const fs::path& folder) {
    const std::string name = folder.filename();
    return name.substr(0, name.find('.'));
}

void note_files(const fs::path& profile, store::Connection& workspace, const fs::path& archive) {
    std::string known;
    for (const char* const place : folders_of_records) {
        for (const fs::path& folder : base::entries_of(profile / place)) {
            const std::string record = record_of_folder(folder);
            if (knows(workspace, record)) known += record + '\n';
        }
    }
    base::write_file(note_of(archive), known);
}

// A plain copy is asked itself; of an archive there are the ids that were noted.
struct Copies::Copy {
    std::unique_ptr<BackupReader> plain;
    std::set<std::string, std::less<>> noted;
};

Copies::Copies(fs::path profile) : profile_(std::move(profile)) {}
Copies::~Copies() = default;

void Copies::open() {
    constexpr std::size_t longest_note = 16 << 20;
    is_open_ = true;
    lacks_some_ = is_away(profile_ / backups_folder);
    for (const FoundFile& found : all_backups(profile_ / backups_folder)) {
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

#include "store/health/startup_check.h"

#include <fmt/core.h>
#include <fstream>
#include <future>

#include "base/failure.h"
#include "base/time.h"
#include "platform/seal.h"
#include "store/damage.h"
#include "store/health/damaged_log.h"
#include "store/health/database_files.h"
#include "store/health/installation.h"
#include "store/health/local_state_repair.h"
#include "store/health/profile_files.h"
#include "store/records.h"
#include "store/schema.h"

namespace health {

namespace {

namespace fs = std::filesystem;

constexpr const char* workspace_damaged =
    "The workspace failed its startup integrity check; original data was not reset";

std::optional<std::uintmax_t> size_of(const fs::path& file, const char* error_message) {
    std::error_code error;
    const std::uintmax_t size = fs::file_size(file, error);
    if (error == std::errc::no_such_file_or_directory) return std::nullopt;
    if (error) throw Failure{error_message};
    return size;
}

// Whether the folder has backups of any kind or databases that were set aside.
bool has_history_in(const fs::path& backups) {
    std::error_code error;
    fs::directory_iterator entry{backups, error};
    if (error == std::errc::no_such_file_or_directory) return false;
    for (; !error && entry != fs::directory_iterator{}; entry.increment(error)) {
        const std::string name = entry->path().filename();
        if (is_backup_name(name)) return true;
        std::error_code ignored;
        if (name.starts_with("damaged-") && fs::exists(entry->path() / workspace_file, ignored)) return true;
    }
    if (error) throw Failure{"Cannot inspect historical backups; original data was kept"};
    return false;
}

bool has_history(const fs::path& profile) {
    return has_history_in(backups_folder(profile)) || has_history_in(profile / fallback_backups_folder);
}

// Whether the journal belongs to a database without pages. A first start leaves such a journal if it is
// interrupted while SQLite writes the first page.
bool is_of_new_database(const fs::path& journal) {
    constexpr std::size_t page_count = 16;  // offset of the journal's 4-byte page count
    std::string header(page_count + 4, 'x');
    std::ifstream{journal, std::ios::binary}.read(header.data(), static_cast<std::streamsize>(header.size()));
    return header.ends_with(std::string(4, '\0'));
}

bool has_log(const fs::path& file) {
    for (const std::string_view suffix : {"-wal", "-shm", "-journal"}) {
        const fs::path log = with_suffix(file, suffix);
        if (size_of(log, "Cannot verify database recovery files").value_or(0) == 0) continue;
        if (suffix != "-journal" || !is_of_new_database(log)) return true;
    }
    return false;
}

// A new workspace is created only if there never was one.
void refuse_lost_workspace(const fs::path& profile) {
    const auto file = profile / workspace_file;
    const auto size = size_of(file, "Cannot check database files");
    if (size.value_or(0) == 0 && (has_history(profile) || has_log(file))) throw Failure{workspace_damaged};
}

// Lets SQLite undo an interrupted write from the journal beside the file. Until then, the file looks damaged,
// also to the integrity check, which only reads.
void roll_back_unfinished_write(const fs::path& file) {
    std::error_code error;
    if (fs::file_size(with_suffix(file, "-journal"), error) == 0 || error) return;
    try {
        store::Connection db{file, store::Connection::read_write};
        db.keep_log_on_close(true);
        db.run("SELECT count(*) FROM sqlite_schema");
    } catch (const Failure&) {
        // The integrity check reports a clearer error.
    }
}

void check_workspace(const fs::path& file) {
    store::Connection db = open_for_check(file);
    const fs::path marker = store::damage_marker(file);
    const bool is_marked_damaged = size_of(marker, "Cannot check database files").has_value();
    const char* const check = is_marked_damaged ? "PRAGMA integrity_check(20)" : "PRAGMA quick_check(20)";
    if (!is_intact(check_results(db, check))) throw Failure{workspace_damaged};
    std::error_code ignored;
    if (is_marked_damaged) fs::remove(marker, ignored);
    const std::int64_t version = store::schema_version(db);
    if (version == 0 && db.query("SELECT 1 FROM sqlite_schema").next())
        throw Failure{"workspace.sqlite3 is not a workspace of Tavrel; it was left as it is"};
    if (version == store::newest_schema && !store::has_schema(db)) throw Failure{workspace_damaged};
}

}  // namespace

void prepare_sealing(const fs::path& profile) {
    for (const char* const file : {workspace_file, repaired_file, state_file}) {
        if (size_of(profile / file, "Cannot check database files")) return;
    }
    if (has_history(profile)) return;
    const std::string folder = platform::key_file().parent_path();
    base::or_fail(fmt::format("Cannot keep the key to the data in {}", folder).c_str(), platform::make_key);
}

std::unique_ptr<store::Workspace> open_workspace(const fs::path& profile,
                                                 const std::vector<store::StartupStep>& other_steps) {
    install_prepared_copy(profile);
    refuse_lost_workspace(profile);
    const auto file = profile / workspace_file;
    const bool is_new = !fs::exists(file);
    if (!is_new) roll_back_unfinished_write(file);
    const bool lacks_last_writes = !is_new && is_log_damaged(file);
    // Both read the whole file, so they run in parallel. If opening fails, the error of the check is clearer.
    std::future<void> check = std::async(std::launch::async, [&] {
        if (!is_new) check_workspace(file);
    });
    try {
        auto workspace = std::make_unique<store::Workspace>(file, other_steps, [&] { check.get(); });
        if (lacks_last_writes) {
            const auto db = workspace->lock();
            save_record(*db, store::Table::settings,
                        {{"id", "lost-last-writes"}, {"at", base::now_seconds()}});
            checkpoint_log(*db);  // otherwise the next start would report the same loss
        }
        return workspace;
    } catch (const Failure&) {
        if (check.valid()) check.get();
        throw;
    }
}

}  // namespace health

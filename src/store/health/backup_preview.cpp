#include "store/health/backup_preview.h"

#include <csignal>
#include <fcntl.h>
#include <future>
#include <sys/stat.h>
#include <thread>

#include "base/failure.h"
#include "base/parallel.h"
#include "ciphers/ciphers.h"
#include "platform/deadline.h"
#include "store/health/backup_reader.h"
#include "store/health/database_files.h"
#include "store/health/profile_files.h"
#include "store/quick_record.h"
#include "store/schema.h"

namespace health {

namespace {

namespace fs = std::filesystem;
using store::Connection;

constexpr const char* being_changed = "Cannot read backup while it is being changed";

void refuse_side_files(const fs::path& copy) {
    for (const char* const suffix : {"-wal", "-shm", "-journal"}) {
        std::error_code error;
        if (fs::exists(fs::symlink_status(with_suffix(copy, suffix), error)))
            throw Failure{"Backup has SQLite sidecar files; choose a standalone backup"};
    }
}

std::string fingerprint_of(const BackupLease& lease) {
    return base::or_fail("Cannot fingerprint backup", [&] { return ciphers::module().sha256(lease.file()); });
}

void check_records(Connection& db, const std::string& table, std::int64_t first, std::int64_t last) {
    store::Rows rows =
        db.query("SELECT typeof(payload)='blob',payload FROM " + table + " WHERE rowid BETWEEN ?1 AND ?2",
                 first, last);
    const auto next = [&] {
        return base::or_fail("Cannot read encrypted backup", [&] { return rows.next(); });
    };
    while (next()) {
        if (rows.integer(0) == 0) throw Failure{"Cannot read encrypted backup"};
        base::or_fail("Backup cannot be decrypted by this Windows user; current data was not changed",
                      [&] { const store::QuickRecord opened{rows.text(1)}; });
    }
}

struct RowRange {
    const std::string* table;
    std::int64_t first;
    std::int64_t last;
};

Json check_tables(Connection& db) {
    Json counts = Json::object();
    for (const std::string& table : store::workspace_tables()) {
        const std::string type =
            base::or_fail("Backup schema is incomplete", [&] { return store::type_in_schema(db, table); });
        if (type.empty()) throw Failure{"Backup schema is incomplete"};
        if (type != "table") throw Failure{"Backup schema is unsupported"};
        store::Rows rows = db.query("SELECT count(*) FROM " + table);
        if (rows.next()) counts[table] = rows.integer(0);
    }
    return counts;
}

// Triggers and views would run in the restored workspace.
void refuse_triggers_and_views(Connection& db) {
    if (db.query("SELECT 1 FROM sqlite_schema WHERE type IN('trigger','view')").next())
        throw Failure{"Backup schema is unsupported"};
}

void check_integrity(const fs::path& file) {
    Connection db{file, Connection::read_only};
    const std::vector<std::string> found = base::or_fail(
        "Backup integrity check failed", [&] { return check_results(db, "PRAGMA integrity_check(1)"); });
    if (found != std::vector<std::string>{"ok"})
        throw Failure{"Backup integrity check failed; current data was not changed"};
}

void check_foreign_keys(Connection& db) {
    const bool has_broken = base::or_fail("Cannot check backup links",
                                          [&] { return db.query("PRAGMA foreign_key_check").next(); });
    if (has_broken) throw Failure{"Backup has broken record links"};
}

}  // namespace

void check_all_records(Connection& db, const std::stop_token& stop) {
    constexpr std::int64_t pieces = 32;
    std::vector<RowRange> todo;
    for (const std::string& table : store::workspace_tables()) {
        store::Rows ends = base::or_fail("Backup schema is incomplete", [&] {
            return db.query("SELECT min(rowid),max(rowid) FROM " + table);
        });
        if (!ends.next() || ends.is_null(0)) continue;
        const std::int64_t size = (ends.integer(1) - ends.integer(0)) / pieces + 1;
        for (std::int64_t first = ends.integer(0); first <= ends.integer(1); first += size)
            todo.push_back({&table, first, first + size - 1});
    }
    base::in_parallel(todo.size(), [&](std::size_t i) {
        if (stop.stop_requested()) throw Failure{"Stopped"};
        Connection reader{db.file(), Connection::read_only};
        check_records(reader, *todo[i].table, todo[i].first, todo[i].last);
    });
}

// Retries for two seconds: a program that is just being started briefly inherits our open files.
BackupLease::BackupLease(const fs::path& copy)
    : file_(::open(copy.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK)) {
    if (!file_) throw Failure{being_changed};
    ::fcntl(file_.get(), F_SETSIG, SIGURG);  // the default signal would end the program
    const platform::Deadline deadline{std::chrono::seconds{2}};
    while (!(is_leased_ = ::fcntl(file_.get(), F_SETLEASE, F_RDLCK) == 0) && errno == EAGAIN) {
        if (deadline.passed()) throw Failure{being_changed};
        std::this_thread::sleep_for(std::chrono::milliseconds{5});
    }
}

void BackupLease::check() const {
    if (is_leased_ && ::fcntl(file_.get(), F_GETLEASE) != F_RDLCK) throw Failure{being_changed};
}

Json validate_backup(const fs::path& copy, const std::string& filename) {
    const BackupLease lease{copy};
    struct stat info {};
    if (::fstat(lease.file(), &info) != 0) throw Failure{"Cannot inspect backup"};
    const auto bytes = static_cast<std::uintmax_t>(info.st_size);
    if (bytes > max_backup_bytes && !filename.starts_with(large_copy_prefix))
        throw Failure{"Backup exceeds the supported 2 GiB recovery limit"};
    refuse_side_files(copy);
    // Runs the checks in parallel, since each reads the whole copy.
    std::future<std::string> token = std::async(std::launch::async, [&] { return fingerprint_of(lease); });
    const BackupReader reader{copy};
    const std::int64_t version =
        base::or_fail("Cannot read backup version", [&] { return store::schema_version(*reader); });
    if (version != store::newest_schema)
        throw Failure{"Unsupported backup version; current data was not changed"};
    std::future<void> integrity = std::async(std::launch::async, [&] { check_integrity(reader->file()); });
    std::future<Json> contents = std::async(std::launch::async, [&] {
        const Json counts = check_tables(*reader);
        refuse_triggers_and_views(*reader);
        check_all_records(*reader);
        check_foreign_keys(*reader);
        return counts;
    });
    integrity.get();  // first, because its error message is the clearest
    return {{"bytes", bytes},
            {"counts", contents.get()},
            {"filename", filename},
            {"schema", store::newest_schema},
            {"token", token.get()}};
}

Json PreviewCache::preview(const fs::path& profile, const std::string& filename) {
    const fs::path copy = find_backup(profile, filename);
    refuse_side_files(copy);
    const std::string token = fingerprint_of(BackupLease{copy});
    {
        const std::lock_guard lock{mutex_};
        if (copy_ == copy && base::text_equals(preview_, "token", token)) return preview_;
    }
    Json preview = validate_backup(copy, filename);
    const std::lock_guard lock{mutex_};
    copy_ = copy;
    preview_ = preview;
    return preview;
}

fs::path find_backup(const fs::path& profile, const std::string& filename) {
    if (!is_backup_name(filename) || filename.find_first_of("/:\\") != std::string::npos)
        throw Failure{"Choose a backup created by this workspace"};
    std::error_code error;
    const fs::path fallback = profile / fallback_backups_folder;
    const fs::path folder = fs::exists(fallback / filename, error) ? fallback : backups_folder(profile);
    const fs::path resolved = fs::canonical(folder, error);
    if (error) throw Failure{"No backup directory"};
    const fs::path copy = fs::canonical(folder / filename, error);
    if (error) throw Failure{"Backup no longer exists"};
    if (copy.parent_path() != resolved) throw Failure{"Backup must stay inside this workspace"};
    return folder / copy.filename();  // as given: an archive may have to be unpacked beside the folder
}

Json list_backups(const fs::path& profile) {
    constexpr std::size_t max_items = 100;
    Json list = Json::array();
    std::error_code unreadable;
    const fs::directory_iterator folder{backups_folder(profile), unreadable};
    if (unreadable && unreadable != std::errc::no_such_file_or_directory)
        throw Failure{"Cannot list backups"};
    for (const FoundFile& found : all_backups(backups_folder(profile))) {
        std::error_code error;
        const std::uintmax_t bytes = fs::file_size(found.path, error);
        const std::string name = found.path.filename();
        if (error || name.find_first_of(":\\") != std::string::npos) continue;
        list.push_back(
            {{"filename", name}, {"bytes", bytes}, {"createdAt", std::max<std::int64_t>(0, found.time)}});
        if (list.size() == max_items) break;
    }
    return list;
}

}  // namespace health

#include "store/health/database_files.h"

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <unistd.h>

#include "base/failure.h"
#include "base/files.h"
#include "ciphers/ciphers.h"
#include "store/damage.h"

namespace health {

namespace {

constexpr const char* cannot_verify = "Cannot verify database files";

std::optional<std::string> optional_fingerprint(const std::filesystem::path& file, DatabaseUse use,
                                                bool also_empty) {
    std::error_code error;
    const std::uintmax_t size = std::filesystem::file_size(file, error);
    if (error == std::errc::no_such_file_or_directory) return std::nullopt;
    if (error) throw Failure{cannot_verify};
    if (size == 0 && !also_empty) return std::nullopt;
    return fingerprint(file, use);
}

}  // namespace

std::filesystem::path with_suffix(std::filesystem::path file, std::string_view suffix) {
    return file += suffix;
}

std::filesystem::path writable_backups_folder(const std::filesystem::path& backups) {
    std::error_code error;
    const bool is_unplugged = std::filesystem::is_symlink(std::filesystem::symlink_status(backups, error)) &&
                              !std::filesystem::exists(backups, error);
    const bool can_only_be_read =
        ::faccessat(AT_FDCWD, backups.c_str(), W_OK, AT_EACCESS) != 0 && errno == EROFS;
    return is_unplugged || can_only_be_read ? backups.parent_path() / fallback_backups_folder : backups;
}

void move_file(const std::filesystem::path& from, const std::filesystem::path& to) {
    if (::rename(from.c_str(), to.c_str()) == 0) return;
    if (errno != EXDEV) throw Failure{std::strerror(errno)};
    std::filesystem::remove(to);
    base::copy_file(from, to, std::filesystem::file_size(from) + 1);
    base::sync_file(to);
    std::filesystem::remove(from);
}

std::string fingerprint(const std::filesystem::path& file, DatabaseUse use) {
    base::Descriptor opened{::open(file.c_str(), O_RDONLY | O_CLOEXEC)};
    if (!opened) throw Failure{cannot_verify};
    const int number = use == DatabaseUse::open ? opened.release() : opened.get();
    return base::or_fail(cannot_verify, [&] { return ciphers::module().sha256(number); });
}

Json fingerprint_files(const std::filesystem::path& folder, DatabaseUse use) {
    const auto file = folder / workspace_file;
    const auto value = [](const std::optional<std::string>& found) { return found ? Json(*found) : Json(); };
    return {{"database", value(optional_fingerprint(file, use, true))},
            {"wal", value(optional_fingerprint(with_suffix(file, "-wal"), use, false))},
            {"journal", value(optional_fingerprint(with_suffix(file, "-journal"), use, false))}};
}

bool has_only_its_log(const std::filesystem::path& file) {
    std::error_code error;
    const bool is_empty = std::filesystem::file_size(file, error) == 0 && !error;
    return is_empty && std::filesystem::file_size(with_suffix(file, "-wal"), error) > 0 && !error;
}

store::Connection open_for_check(const std::filesystem::path& file) {
    constexpr const char* error_message = "Cannot open the database to check it";
    if (has_only_its_log(file)) throw Failure{error_message};
    return base::or_fail(error_message, [&] {
        return store::Connection{file, store::Connection::read_only};
    });
}

std::vector<std::string> check_results(store::Connection& db, const char* check) {
    store::Rows rows = base::or_fail("Cannot check the database", [&] { return db.query(check); });
    return base::or_fail("The database check could not finish", [&] {
        std::vector<std::string> found;
        while (rows.next())
            found.push_back(rows.text_copy(0));
        return found;
    });
}

bool is_intact(const std::vector<std::string>& results) {
    return results.empty() || (results.size() == 1 && results.front() == "ok");
}

std::uintmax_t size_of(store::Connection& db) {
    store::Rows rows = db.query("SELECT page_count*page_size FROM pragma_page_count(),pragma_page_size()");
    return rows.next() ? static_cast<std::uintmax_t>(rows.integer(0)) : 0;
}

bool is_damaged(const std::filesystem::path& file) {
    try {
        store::Connection db = open_for_check(file);
        if (is_intact(check_results(db, "PRAGMA integrity_check(1)"))) return false;
        store::mark_damaged(file);
        return true;
    } catch (const Failure&) {
        return store::has_detected_damage(file);
    }
}

void checkpoint_log(store::Connection& db) {
    db.run("PRAGMA wal_checkpoint(TRUNCATE)");
}

}  // namespace health

#include "store/health/backup_reader.h"

#include <fcntl.h>
#include <unistd.h>

#include "archives/archives.h"
#include "base/failure.h"
#include "base/ids.h"
#include "store/health/database_files.h"
#include "store/schema.h"

namespace health {

namespace {

namespace fs = std::filesystem;

std::unique_ptr<TemporaryFile> unpack(const fs::path& path, const std::stop_token& stop) {
    const base::Descriptor archive{::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK)};
    if (!archive) throw Failure{"Cannot open backup archive"};
    const archives::Functions& zip = archives::module();
    const std::vector<archives::MemberInfo> members =
        base::or_fail("Invalid backup archive", [&] { return zip.list(archive.get()); });
    if (members.size() != 1) throw Failure{"Backup archive must contain one database"};
    if (members[0].name != workspace_file || members[0].size > max_backup_bytes)
        throw Failure{"Unsupported backup contents or size"};
    require_disk_space(path.parent_path(), members[0].size);
    auto unpacked = base::or_fail("Cannot prepare backup preview", [&] { return unfinished_sibling(path); });
    const std::uint64_t size = base::or_fail("Cannot unpack backup", [&] {
        return zip.unpack(archive.get(), 0, unpacked->file(), max_backup_bytes, stop);
    });
    if (size > max_backup_bytes) throw Failure{"Backup exceeds the supported 2 GiB limit"};
    if (::fsync(unpacked->file()) != 0) throw Failure{"Cannot finish backup preview"};
    return unpacked;
}

// Returns a URI that marks the file as immutable, so that SQLite creates no files beside it.
std::string immutable_uri(const fs::path& file) {
    constexpr std::string_view special = "%?#";
    std::string name = "file:";
    const std::string absolute = fs::absolute(file);
    for (const char c : absolute) {
        if (special.find(c) == std::string_view::npos) {
            name += c;
        } else {
            name += '%' + base::hex({&c, 1});
        }
    }
    return name + "?immutable=1";
}

}  // namespace

BackupReader::BackupReader(const fs::path& copy, const std::stop_token& stop) : stop_(stop) {
    if (copy.extension() == ".zip") unpacked_ = unpack(copy, stop);
    const std::string file = immutable_uri(unpacked_ ? unpacked_->path() : copy);
    db_ = base::or_fail("Cannot open backup database", [&] {
        return std::make_unique<store::Connection>(file, store::Connection::read_only);
    });
    constexpr int often = 10'000;  // SQLite instructions between two calls
    sqlite3_progress_handler(
        db_->handle(), often,
        [](void* token) { return static_cast<std::stop_token*>(token)->stop_requested() ? 1 : 0; }, &stop_);
}

void verify_backup(store::Connection& db) {
    const std::vector<std::string> found =
        base::or_fail("Cannot verify backup", [&] { return check_results(db, "PRAGMA integrity_check"); });
    if (found != std::vector<std::string>{"ok"}) throw Failure{"Backup integrity check failed"};
    const std::int64_t version =
        base::or_fail("Cannot verify backup schema", [&] { return store::schema_version(db); });
    if (version != store::newest_schema) throw Failure{"Unsupported backup schema"};
    for (const std::string& table : store::workspace_tables()) {
        const std::string type =
            base::or_fail("Backup schema is incomplete", [&] { return store::type_in_schema(db, table); });
        if (type.empty()) throw Failure{"Backup schema is incomplete"};
        if (type != "table") throw Failure{"Backup schema is invalid"};
    }
}

}  // namespace health

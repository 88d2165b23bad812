#include "store/health/portable_copy.h"

#include <algorithm>
#include <fcntl.h>
#include <fstream>
#include <sys/stat.h>
#include <unistd.h>

#include "archives/archives.h"
#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/text.h"
#include "base/time.h"
#include "store/health/backup_reader.h"
#include "store/health/database_files.h"
#include "store/health/password_key.h"
#include "store/health/profile_files.h"
#include "store/workspace.h"

namespace health {

namespace {

namespace fs = std::filesystem;
using store::Connection;

constexpr const char* format = "tavrel-portable-backup-1";
constexpr const char* not_a_portable_copy = "This is not a Tavrel backup for another computer";
constexpr const char* export_marker_extension = ".export";
constexpr const char* damaged_message = "The backup is damaged";

std::unique_ptr<TemporaryFile> working_file(const fs::path& profile, const char* error_message) {
    return base::or_fail(error_message, [&] { return unfinished_copy(profile); });
}

// Records the path of the unfinished export: it is in a folder of the user, where a start would not look for
// it.
std::unique_ptr<TemporaryFile> write_export_marker(const fs::path& profile, const fs::path& unfinished) {
    return base::or_fail("Cannot prepare the backup", [&] {
        auto marker = unfinished_sibling((backups_folder(profile) / "copy") += export_marker_extension);
        base::write_file(marker->path(), fs::absolute(unfinished).native());
        return marker;
    });
}

// Re-encrypts the copy of a workspace with the password.
void seal_copy(const fs::path& copy, const std::string& password, const std::string& version) {
    Connection db = base::or_fail("Cannot open the copy", [&] {
        return Connection{copy, Connection::read_write};
    });
    const std::string salt = base::random_bytes(16);
    const PasswordKey key{password, salt};
    const std::vector<BlobColumn> columns = blob_columns(db);
    const std::int64_t records = seal_for_password(db, columns, key);
    const Json meta{{"check", base::base64(key.check_value())},
                    {"columns", columns},
                    {"createdAt", base::now_seconds()},
                    {"format", format},
                    {"records", records},
                    {"salt", base::base64(salt)},
                    {"version", version}};
    base::or_fail("Cannot write the backup", [&] {
        db.run_script("CREATE TABLE tavrel_portable(key TEXT PRIMARY KEY, value TEXT NOT NULL)");
        db.run("INSERT INTO tavrel_portable(key,value) VALUES('meta',?1)", base::serialize_json(meta));
        db.run_script("VACUUM");  // removes data sealed with the user's key from free pages
    });
}

fs::path free_name(const fs::path& folder) {
    const std::string name = "Tavrel-" + base::utc_date(base::now_seconds());
    std::error_code error;
    fs::path path = folder / (name + ".tavrel-backup");
    for (int number = 2; fs::exists(fs::symlink_status(path, error)); ++number)
        path = folder / (name + " (" + std::to_string(number) + ").tavrel-backup");
    return path;
}

void unpack(const fs::path& file, TemporaryFile& unpacked) {
    const base::Descriptor archive{::open(file.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK)};
    if (!archive) throw Failure{"The backup file cannot be read"};
    const archives::Functions& zip = archives::module();
    const auto members = base::or_fail(not_a_portable_copy, [&] { return zip.list(archive.get()); });
    const auto database = std::ranges::find(members, workspace_file, &archives::MemberInfo::name);
    if (database == members.end()) throw Failure{not_a_portable_copy};
    // Twice its size, since it is rewritten with the user's key.
    require_disk_space(unpacked.path().parent_path(), 2 * database->size);
    const std::uint64_t size = base::or_fail("Cannot unpack the backup", [&] {
        return zip.unpack(archive.get(), static_cast<std::size_t>(database - members.begin()),
                          unpacked.file(), database->size, {});
    });
    if (size != database->size) throw Failure{damaged_message};
}

Json read_meta(Connection& db) {
    const std::string text = base::or_fail(not_a_portable_copy, [&] {
        store::Rows rows = db.query("SELECT value FROM tavrel_portable WHERE key='meta'");
        if (!rows.next()) throw Failure{""};
        return rows.text_copy(0);
    });
    const std::optional<Json> meta = base::parse_json(text);
    if (!meta) throw Failure{damaged_message};
    if (!base::text_equals(*meta, "format", format))
        throw Failure{"This backup comes from a newer Tavrel; update Tavrel first"};
    return *meta;
}

std::string bytes_in(const Json& meta, const char* member) {
    const auto bytes = base::decode_base64(base::text(meta, member));
    if (!bytes) throw Failure{damaged_message};
    return *bytes;
}

std::vector<BlobColumn> columns_in(const Json& meta) {
    const Json& columns = base::member(meta, "columns");
    const auto is_pair = [](const Json& column) {
        return column.is_array() && column.size() == 2 && column[0].is_string() && column[1].is_string();
    };
    if (!columns.is_array() || !std::ranges::all_of(columns, is_pair)) throw Failure{damaged_message};
    return columns.get<std::vector<BlobColumn>>();
}

// Re-encrypts the copy for this user. Returns the time at which it was made.
std::int64_t open_copy(const fs::path& copy, const std::string& password) {
    Connection db = base::or_fail(not_a_portable_copy, [&] {
        return Connection{copy, Connection::read_write};
    });
    const Json meta = read_meta(db);
    const PasswordKey key{password, bytes_in(meta, "salt")};
    key.check(bytes_in(meta, "check"));
    // Triggers and views would run in the restored workspace.
    if (db.query("SELECT 1 FROM sqlite_schema WHERE type IN('trigger','view')").next())
        throw Failure{"Backup schema is unsupported"};
    const std::int64_t opened = seal_for_user(db, columns_in(meta), key);
    const Json& records = base::member(meta, "records");
    if (records.is_number_unsigned() && records != opened)
        throw Failure{"The backup is damaged or incomplete; nothing was restored"};
    base::or_fail("Cannot finish the backup", [&] { db.run_script("DROP TABLE tavrel_portable; VACUUM"); });
    return base::integer(meta, "createdAt", base::now_seconds());
}

}  // namespace

fs::path export_copy(const fs::path& workspace, const std::string& password, const fs::path& folder,
                     const std::string& version) {
    constexpr std::size_t min_password_length = 10;
    constexpr int level = 6;
    if (base::count_characters(password) < min_password_length)
        throw Failure{"Use a password of at least 10 characters"};
    std::error_code error;
    if (!fs::is_directory(folder, error)) throw Failure{"Choose an existing folder"};
    const auto copy = working_file(workspace.parent_path(), "Cannot prepare the backup");
    require_disk_space(copy->path().parent_path(), 2 * fs::file_size(workspace));  // VACUUM rewrites the file
    base::or_fail("Cannot copy the database", [&] { store::copy_workspace(workspace, copy->path()); });
    seal_copy(copy->path(), password, version);
    require_disk_space(folder, fs::file_size(copy->path()));  // encrypted data doesn't compress
    const fs::path unfinished = folder / (".tavrel-" + base::new_uuid() + ".part");
    const auto marker = write_export_marker(workspace.parent_path(), unfinished);
    const auto archive = base::or_fail("Cannot write to this folder",
                                       [&] { return std::make_unique<TemporaryFile>(unfinished); });
    base::or_fail("Cannot write the backup",
                  [&] { archives::module().pack(copy->file(), workspace_file, level, archive->file(), {}); });
    fs::path path = free_name(folder);
    base::or_fail("A file of this name already exists", [&] { archive->publish(path); });
    return path;
}

void remove_unfinished_exports(const fs::path& profile) {
    for (const char* const folder : {unfinished_folder, fallback_unfinished_folder}) {
        for (const fs::path& marker : base::entries_of(profile / folder)) {
            if (marker.extension() != export_marker_extension ||
                is_from_this_process(marker.filename().native()))
                continue;
            std::ifstream text{marker};
            std::string unfinished;
            std::error_code ignored;
            if (std::getline(text, unfinished)) fs::remove(unfinished, ignored);
        }
    }
}

std::string import_copy(const fs::path& profile, const std::string& password, const fs::path& file) {
    const auto unpacked = working_file(profile, "Cannot unpack the backup");
    unpack(file, *unpacked);
    const std::int64_t created_at = open_copy(unpacked->path(), password);
    {
        const BackupReader reader{unpacked->path()};
        verify_backup(*reader);
    }
    const std::string name = new_name(name_prefix_by_size(unpacked->path(), "workspace-manual-"), ".sqlite3");
    base::or_fail("Cannot store the backup", [&] {
        const timespec times[] = {{.tv_sec = created_at, .tv_nsec = 0}, {.tv_sec = created_at, .tv_nsec = 0}};
        if (::futimens(unpacked->file(), times) != 0 || ::fsync(unpacked->file()) != 0) throw Failure{""};
        unpacked->publish(writable_backups_folder(backups_folder(profile)) / name);
    });
    return name;
}

}  // namespace health

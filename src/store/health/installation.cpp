#include "store/health/installation.h"

#include <csignal>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "store/health/database_files.h"
#include "store/health/profile_files.h"

namespace health {

namespace {

namespace fs = std::filesystem;

constexpr std::string_view suffixes[] = {"", "-wal", "-shm", "-journal"};
constexpr const char* cannot_move = "Cannot move the damaged database aside; installation stopped";

bool is_regular(const fs::path& file) {
    std::error_code error;
    return fs::symlink_status(file, error).type() == fs::file_type::regular;
}

bool has_entry(const fs::path& file) {
    std::error_code error;
    const bool found = fs::exists(fs::symlink_status(file, error));
    if (error && error != std::errc::no_such_file_or_directory) throw Failure{cannot_move};
    return found;
}

Json read_manifest(const fs::path& file) {
    constexpr std::size_t max_bytes = 1 << 20;
    const std::string text = base::or_fail("Cannot read the repair manifest",
                                           [&] { return base::read_file(file, max_bytes, false); });
    const std::optional<Json> manifest = base::parse_json(text);
    if (!manifest) throw Failure{"The repair manifest is outdated; prepare a new repair before restarting"};
    return *manifest;
}

void check_copy(const fs::path& copy) {
    for (const char* const suffix : {"-wal", "-journal"}) {
        std::error_code error;
        const std::uintmax_t size = fs::file_size(with_suffix(copy, suffix), error);
        if (!error && size > 0)
            throw Failure{"The repaired database is not a standalone snapshot; original files were kept"};
    }
    store::Connection db = open_for_check(copy);
    const std::vector<std::string> found = base::or_fail(
        "Cannot verify the repaired database", [&] { return check_results(db, "PRAGMA integrity_check"); });
    if (found != std::vector<std::string>{"ok"})
        throw Failure{"The repaired database failed verification; original files were kept"};
}

// Takes a lease on the file, so that nobody else can open it. Fails if a process has it open, such as the
// tool server of a run, which would keep writing to the moved file. File systems without leases skip this.
base::Descriptor take_exclusive_lease(const fs::path& file) {
    base::Descriptor opened{::open(file.c_str(), O_RDONLY | O_CLOEXEC)};
    if (!opened) throw Failure{cannot_move};
    ::fcntl(opened.get(), F_SETSIG, SIGURG);  // the default signal would end the program
    if (::fcntl(opened.get(), F_SETLEASE, F_WRLCK) != 0 && errno == EAGAIN) throw Failure{cannot_move};
    return opened;
}

dev_t disk_of(const fs::path& folder) {
    struct stat info {};
    return ::stat(folder.c_str(), &info) == 0 ? info.st_dev : 0;
}

// Moves the database's files aside, and back again unless install() succeeds.
class Replacement {
  public:
    Replacement(const fs::path& profile, fs::path aside) : profile_(profile), aside_(std::move(aside)) {}
    ~Replacement() {
        for (auto move = moved_.rbegin(); move != moved_.rend(); ++move) {
            try {
                move_file(aside_ / *move, profile_ / *move);
            } catch (const std::exception&) {
                // The next start continues the installation.
            }
        }
    }
    Replacement(const Replacement&) = delete;

    void move_aside() {
        for (const std::string_view suffix : suffixes) {
            const fs::path name = with_suffix(workspace_file, suffix);
            if (!has_entry(profile_ / name)) continue;
            base::or_fail(cannot_move, [&] { move_file(profile_ / name, aside_ / name); });
            moved_.push_back(name);
        }
        base::sync_folder(aside_);
    }

    void install() {
        std::error_code error;
        fs::rename(profile_ / repaired_file, profile_ / workspace_file, error);
        if (error) {
            throw Failure{
                "Cannot put the repaired database in place; original files were restored where possible"};
        }
        moved_.clear();
        base::sync_folder(profile_);
    }

  private:
    fs::path profile_;
    fs::path aside_;
    std::vector<fs::path> moved_;
};

// Returns the folder to which an interrupted installation has moved files of the database described by
// `source`.
std::optional<fs::path> interrupted_installation(const fs::path& profile, const Json& source) {
    if (has_entry(profile / workspace_file)) return std::nullopt;
    const Json fingerprints = fingerprint_files(profile);
    for (const FoundFile& folder : replaced_databases(backups_folder(profile))) {
        const Json moved = fingerprint_files(folder.path);
        Json all_fingerprints = fingerprints;
        for (auto& [part, value] : all_fingerprints.items()) {
            if (value.is_null()) value = moved[part];
        }
        if (all_fingerprints == source) return folder.path;
    }
    return std::nullopt;
}

}  // namespace

void install_prepared_copy(const fs::path& profile) {
    const auto copy = profile / repaired_file;
    const auto manifest_path = profile / manifest_file;
    if (!is_regular(copy) || !is_regular(manifest_path)) return;
    const Json manifest = read_manifest(manifest_path);
    if (!base::text_equals(manifest, "candidate", fingerprint(copy)))
        throw Failure{"Database files changed after repair preparation; original files were kept"};

    const Json& source = base::member(manifest, "source");
    const auto begun = interrupted_installation(profile, source);
    if (!begun && fingerprint_files(profile) != source) {
        std::error_code error;
        fs::rename(manifest_path, profile / ("workspace.repair-stale-" + base::new_uuid() + ".json"), error);
        if (error) throw Failure{"Cannot set aside the stale repair manifest; original data was kept"};
        return;
    }
    check_copy(copy);
    base::Descriptor lease;
    if (!begun && has_entry(profile / workspace_file)) lease = take_exclusive_lease(profile / workspace_file);
    const fs::path aside = begun ? *begun : base::or_fail("Cannot keep the damaged database aside", [&] {
        return new_replaced_database_folder(profile);
    });
    if (disk_of(aside) != disk_of(profile)) lease.reset();  // the lease would prevent copying the file
    Replacement replacement{profile, aside};
    replacement.move_aside();
    replacement.install();
    std::error_code ignored;
    fs::remove(manifest_path, ignored);
}

}  // namespace health

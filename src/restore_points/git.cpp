#include "restore_points/git.h"

#include <chrono>
#include <fcntl.h>
#include <sys/stat.h>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/text.h"
#include "platform/folders.h"
#include "restore_points/recovery.h"

namespace restore_points {

namespace fs = std::filesystem;

namespace {

constexpr std::string_view null_device = "/dev/null";
constexpr const char* stopped = "Restore point failed: stopped";

// Not stored in restore points: secrets, databases, and what package managers can install again.
constexpr std::string_view excluded_names =
    ".tavrel-program-tmp/\n.env*\n*.pem\n*.key\n*.pfx\n*.p12\n*.kdbx\n*.db\n*.db-*\n*.sqlite*\n"
    ".credentials*\ncredentials.json\nauth.json\ntokens.json\n.ssh/\n.aws/\n.codex/\n.claude/\n"
    "node_modules/\n.venv/\nvenv/\n__pycache__/\n";

// Overrides the project's .gitattributes, so that files are stored byte for byte.
constexpr std::string_view exact_bytes = "* -text -ident !filter !working-tree-encoding\n";

// Allows file names that other systems forbid, and stores big files without delta compression.
constexpr std::string_view settings =
    "[core]\n\trepositoryformatversion = 0\n\tfilemode = true\n\tbare = false\n\tlogAllRefUpdates = false\n"
    "\texcludesFile = /dev/null\n\tattributesFile = /dev/null\n\tprotectNTFS = false\n\tprotectHFS = false\n"
    "\tbigFileThreshold = 32m\n\tcompression = 1\n"
    "[gc]\n\tauto = 0\n\tpackRefs = false\n"
    "[repack]\n\tupdateServerInfo = false\n"
    "[pack]\n\tthreads = 2\n"
    "[checkout]\n\tworkers = 4\n";

// Sets the time of the index back to `start`. Git recognizes a changed file by its size and its time in whole
// seconds. It compares the content only of files that are not older than the index, so a file that changes
// while git reads it would count as unchanged from then on.
void limit_index_time(const fs::path& index, const timespec& start) {
    struct stat status {};
    if (::stat(index.c_str(), &status) != 0 || status.st_mtim.tv_sec <= start.tv_sec) return;
    const timespec times[] = {start, start};
    ::utimensat(AT_FDCWD, index.c_str(), times, 0);
}

void write_if_different(const fs::path& file, std::string_view content) {
    try {
        if (base::read_file(file, 1 << 16) == content) return;
    } catch (const std::exception&) {  // doesn't exist yet
    }
    base::write_file(file, content);
}

}  // namespace

fs::path restore_point_store_path(const fs::path& profile, const fs::path& folder) {
    const std::string key = base::lower(base::valid_utf8(folder.string()));
    return profile / "checkpoints" / base::sha256_hex(key).substr(0, 24);
}

platform::Environment git_environment() {
    auto environment = platform::app_environment();
    std::erase_if(environment, [](const auto& entry) { return entry.first.starts_with("GIT_"); });
    environment["GIT_TERMINAL_PROMPT"] = "0";
    return environment;
}

platform::Program git_program(const fs::path& store, const Tree& tree, const Arguments& arguments) {
    platform::Program program;
    program.arguments = {"git",
                         "--git-dir=" + store.string(),
                         "--work-tree=" + tree.files.string(),
                         "-c",
                         "core.autocrlf=false",
                         "-c",
                         "core.longpaths=true",
                         "-c",
                         "core.quotepath=false",
                         "-c",
                         "user.name=Tavrel",
                         "-c",
                         "user.email=restore-points@tavrel.invalid",
                         "-c",
                         "commit.gpgsign=false",
                         "-c",
                         "core.hooksPath=/dev/null",
                         "-c",
                         "core.fsmonitor=false"};
    program.arguments.insert(program.arguments.end(), arguments.begin(), arguments.end());
    program.folder = tree.files;

    auto environment = git_environment();
    if (!tree.index.empty()) environment["GIT_INDEX_FILE"] = tree.index.string();
    environment["GIT_CONFIG_NOSYSTEM"] = "1";
    environment["GIT_CONFIG_GLOBAL"] = null_device;
    environment["GIT_ATTR_NOSYSTEM"] = "1";
    environment["LC_ALL"] = "C";
    // Otherwise git returns its memory after each file and allocates it again, which takes four times as long
    // for many files.
    environment["MALLOC_TRIM_THRESHOLD_"] = "268435456";
    environment["MALLOC_MMAP_THRESHOLD_"] = "33554432";
    environment["MALLOC_TOP_PAD_"] = "16777216";
    program.environment = std::move(environment);
    return program;
}

void fail_with(const platform::Outcome& outcome) {
    const auto lines = base::lines(outcome.errors);
    const std::string reason = outcome.errors.empty() ? "git error" : base::valid_utf8(lines.front());
    throw Failure{"Restore point failed: " + reason};
}

Store::Store(const fs::path& profile, const fs::path& folder, std::stop_token stop)
    // The folder itself may be missing, if it has to be restored.
    : folder_(fs::weakly_canonical(folder)),
      path_(restore_point_store_path(profile, folder_)),
      stop_(std::move(stop)) {
    base::or_fail("Cannot create restore point storage", [&] {
        base::make_private_folder(path_);
        lock_ = platform::FileLock::acquire(path_ / "tavrel.lock", stop_);
    });
    if (!lock_) throw Failure{stopped};
    remove_leftovers(path_);
    base::or_fail("Cannot create restore point storage", [&] { repair_on_first_use(path_); });
}

bool Store::exists() const {
    // `objects/info` is the last folder that git creates. If it is missing, the initialization was
    // interrupted and is repeated.
    std::error_code error;
    return fs::exists(path_ / "HEAD", error) && fs::exists(path_ / "objects/info", error);
}

void Store::prepare() {
    if (!exists()) git(own_tree(), {"init", "-q"});
    base::or_fail("Cannot prepare private restore-point exclusions",
                  [&] { base::make_private_folder(path_ / "info"); });
    base::or_fail("Cannot save private restore-point exclusions", [&] {
        write_if_different(path_ / "info/exclude", excluded_names);
        write_if_different(path_ / "info/attributes", exact_bytes);
        write_if_different(path_ / "config", settings);
    });
}

void Store::sync() const {
    base::sync_disk_of(path_);
}

fs::path Store::index_of(const Tree& tree) const {
    return tree.index.empty() ? path_ / "index" : tree.index;
}

platform::Outcome Store::try_git(const Tree& tree, const Arguments& arguments, std::string_view input,
                                 std::size_t max_output) const {
    auto program = git_program(path_, tree, arguments);
    program.descriptors = {{3, lock_->descriptor()}};
    platform::Limits limits;
    limits.timeout = std::chrono::hours{24 * 365};
    limits.output = max_output;
    limits.stop = stop_;
    if (!platform::find_program("git")) {
        throw Failure{"Git for Windows is required for work-mode restore points"};
    }
    const fs::path index = index_of(tree);
    // Only the holder of the store's lock uses its indexes, so this lock file was left by a killed git.
    std::error_code ignored;
    fs::remove(fs::path{index} += ".lock", ignored);
    timespec start{};
    ::clock_gettime(CLOCK_REALTIME_COARSE, &start);
    auto outcome = platform::run_program(program, input, limits);
    limit_index_time(index, start);
    // On a full disk, a partial pack would prevent everyone from saving anything.
    if (outcome.status != 0 || outcome.end_reason != platform::Outcome::exited) remove_leftovers(path_);
    if (outcome.end_reason == platform::Outcome::stopped) throw Failure{stopped};
    return outcome;
}

std::string Store::git(const Tree& tree, const Arguments& arguments, std::string_view input) const {
    auto outcome = try_git(tree, arguments, input);
    if (outcome.end_reason != platform::Outcome::exited || outcome.status != 0) fail_with(outcome);
    return std::move(outcome.output);
}

}  // namespace restore_points

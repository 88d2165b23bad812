#include "programs/folder_cleanup.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>
#include <fcntl.h>
#include <fstream>
#include <ranges>
#include <sys/file.h>
#include <unistd.h>

#include "base/failure.h"
#include "base/ids.h"
#include "base/json.h"
#include "base/open_files.h"
#include "base/text.h"
#include "programs/git_settings.h"
#include "programs/unsynced_file.h"

namespace programs {

namespace {

namespace fs = std::filesystem;

constexpr const char* disabled_list_name = "switched-off";
constexpr std::string_view journal_prefix = "traces-";
constexpr std::size_t max_journal_bytes = 64 << 20;
constexpr off_t max_settings_bytes = 1 << 20;
constexpr time_t mount_point_mtime = 1'413'568'082;  // modification time that identifies them
constexpr const char* disabled_suffix = ".switched-off-by-tavrel";

fs::path path_of(int folder) {
    return fs::read_symlink("/proc/self/fd/" + std::to_string(folder));
}

std::optional<std::string> target_of(int folder, const char* name) {
    char target[PATH_MAX];
    const ssize_t length = ::readlinkat(folder, name, target, sizeof target);
    if (length < 0) return std::nullopt;
    return std::string(target, static_cast<std::size_t>(length));
}

std::string content_of(int folder, const char* name) {
    const base::Descriptor file{::openat(folder, name, O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC)};
    return file ? base::read_open_file(file.get(), max_settings_bytes) : "";
}

// Renames the file, so that it no longer runs automatically. Returns false if it doesn't exist.
bool disable_file(int folder, const std::string& name) {
    for (int number = 1;; ++number) {
        const std::string disabled_name =
            name + disabled_suffix + (number == 1 ? "" : "-" + std::to_string(number));
        struct stat status {};
        if (::fstatat(folder, disabled_name.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0) continue;
        if (::renameat(folder, name.c_str(), folder, disabled_name.c_str()) == 0) return true;
        if (errno == ENOENT) return false;
        throw Failure{std::strerror(errno)};
    }
}

bool is_within(const fs::path& path, const fs::path& folder) {
    return std::ranges::mismatch(path, folder).in2 == folder.end();
}

// Whether the repository's settings do no more than those of a new one.
bool has_harmless_settings(int folder) {
    struct stat status {};
    return ::fstatat(folder, "config", &status, AT_SYMLINK_NOFOLLOW) == 0 && S_ISREG(status.st_mode) &&
           status.st_nlink == 1 && status.st_size <= max_settings_bytes &&
           are_harmless_settings(content_of(folder, "config"));
}
bool has_only_sample_hooks(int folder) {
    const base::Descriptor hooks = base::open_folder(folder, "hooks");
    const std::vector<fs::path> files = base::entries_of("/proc/self/fd/" + std::to_string(hooks.get()));
    return hooks &&
           std::ranges::all_of(files, [](const fs::path& file) { return file.extension() == ".sample"; });
}

class Cleanup {
  public:
    Cleanup(fs::path policy_folder, int root, const InitialState& initial)
        : policy_folder_(std::move(policy_folder)),
          root_(root),
          owned_(root),
          top_(path_of(root)),
          initial_(initial) {}

    std::vector<std::string> run() {
        for (const Link& link : initial_.links)
            restore_link(link);
        base::or_fail(
            "Some files that run by themselves could not be undone; look at the folder before you go on",
            [&] {
                visit_new_repositories(root_, initial_.repositories,
                                       [&](const Repository& one) { check(one); });
            });
        // Other runs in this folder may still need the mount points. The last one removes them.
        if (::flock(root_, LOCK_EX | LOCK_NB) == 0) remove_mount_points();
        return std::move(reverted_);
    }

    ~Cleanup() {
        if (disabled_.empty()) return;
        std::ofstream list{policy_folder_ / disabled_list_name, std::ios::app};
        for (const std::string& path : disabled_)
            list << path << '\0';
    }
    Cleanup(const Cleanup&) = delete;

  private:
    void restore_link(const Link& link) {
        const fs::path path = link.name;
        const base::Descriptor folder = base::open_folder(root_, path.parent_path());
        const std::string name = path.filename();
        if (!folder || target_of(folder.get(), name.c_str()) == link.target) return;
        if (disable_file(folder.get(), name)) disabled_.push_back(link.name);
        if (::symlinkat(link.target.c_str(), folder.get(), name.c_str()) != 0)
            throw Failure{"A link that other programs follow could not be put back: " + link.name};
        reverted_.push_back(link.name);
    }

    void check(const Repository& repository) {
        if (repository.is_link) {
            if (!points_outside(repository.folder)) disable_entry(repository, ".git");
            return;
        }
        disable_entry(repository, "commondir");
        if (!has_harmless_settings(repository.folder)) disable_entry(repository, "config");
        if (!has_only_sample_hooks(repository.folder)) disable_entry(repository, "hooks");
    }
    void disable_entry(const Repository& repository, const char* name) {
        if (!disable_file(repository.folder, name)) return;
        reverted_.push_back(repository.path + name);
        disabled_.push_back(repository.path + name);
    }

    // Whether ".git" refers to a repository that no program could have written, such as that of a linked work
    // tree.
    bool points_outside(int folder) const {
        std::string target = target_of(folder, ".git").value_or(content_of(folder, ".git"));
        if (target.starts_with("gitdir:")) target = base::trim(target.substr(7));
        const fs::path repository = fs::weakly_canonical(path_of(folder) / target);
        return is_within(repository, top_ / ".git") ||
               !(is_within(repository, top_) || is_within(repository, policy_folder_.parent_path()));
    }

    void remove_mount_points() const {
        for (const fs::path path : initial_.mount_points) {
            const base::Descriptor folder = base::open_folder(root_, path.parent_path());
            const std::string name = path.filename();
            struct stat status {};
            if (!folder || ::fstatat(folder.get(), name.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0) continue;
            if (S_ISDIR(status.st_mode)) ::unlinkat(folder.get(), name.c_str(), AT_REMOVEDIR);
            if (S_ISREG(status.st_mode) && status.st_size == 0) ::unlinkat(folder.get(), name.c_str(), 0);
        }
    }

    const fs::path policy_folder_;
    const int root_;
    const OpenFolder owned_;
    const fs::path top_;
    const InitialState& initial_;
    std::vector<std::string> reverted_;
    std::vector<std::string> disabled_;
};

std::string serialize_journal(int root, const InitialState& initial) {
    struct stat status {};
    ::fstat(root, &status);
    Json journal{{"root", path_of(root).string()},
                 {"identity", {status.st_dev, status.st_ino}},
                 {"missing", initial.mount_points},
                 {"links", Json::array()},
                 {"repositories", Json::array()}};
    for (const Link& link : initial.links)
        journal["links"].push_back({link.name, link.target});
    for (const Identity& one : initial.repositories)
        journal["repositories"].push_back({one.device, one.inode});
    return base::serialize_json(journal);
}

// Creates the mount points that are missing. If one can't be created, mounting over it fails.
void create_mount_points(int root, const std::vector<std::string>& names) {
    for (const fs::path path : names | std::views::reverse) {
        const base::Descriptor folder = base::open_folder(root, path.parent_path());
        if (!folder) continue;
        const std::string name = path.filename();
        if (is_file_mount_point(path))
            base::Descriptor{::openat(folder.get(), name.c_str(), O_CREAT | O_EXCL | O_CLOEXEC, 0600)};
        else
            ::mkdirat(folder.get(), name.c_str(), 0700);
    }
    constexpr timespec time{mount_point_mtime, 0};
    constexpr timespec times[] = {time, time};
    for (const fs::path path : names) {
        if (const base::Descriptor folder = base::open_folder(root, path.parent_path()))
            ::utimensat(folder.get(), path.filename().c_str(), times, AT_SYMLINK_NOFOLLOW);
    }
}

Identity read_identity(const Json& journal) {
    return {journal.at(0), journal.at(1)};
}

void clean_up_from_journal(const fs::path& policy_folder, const Json& journal) {
    const std::string root = journal.at("root");
    const OpenFolder folder{AT_FDCWD, root.c_str()};
    if (!folder || folder.identity() != read_identity(journal.at("identity"))) return;  // removed or replaced
    InitialState initial{.mount_points = journal.at("missing"), .links = {}, .repositories = {}};
    for (const Json& link : journal.at("links"))
        initial.links.push_back({link.at(0), link.at(1)});
    for (const Json& one : journal.at("repositories"))
        initial.repositories.insert(read_identity(one));
    Cleanup{policy_folder, folder.get(), initial}.run();
}

}  // namespace

bool is_mount_point(const fs::path& path) {
    struct stat status {};
    std::error_code error;
    return ::lstat(path.c_str(), &status) == 0 && status.st_mtim.tv_sec == mount_point_mtime &&
           !S_ISLNK(status.st_mode) && fs::is_empty(path, error) && !error;
}

bool is_file_mount_point(const fs::path& path) {
    return path.extension().native().starts_with(".json");
}

FolderCleanup::FolderCleanup(const fs::path& policy_folder, int root, InitialState initial)
    : journal_(policy_folder / (std::string{journal_prefix} + base::new_uuid())),
      root_(root),
      initial_(std::move(initial)) {
    write_unsynced_file(journal_, serialize_journal(root_, initial_));
    create_mount_points(root_, initial_.mount_points);
}

FolderCleanup::~FolderCleanup() {
    try {
        if (!was_run_) run();
    } catch (const std::exception&) {
        // The journal remains for the process that removes the policy folder.
    }
}

std::vector<std::string> FolderCleanup::run() {
    was_run_ = true;
    std::vector<std::string> reverted = Cleanup{journal_.parent_path(), root_, initial_}.run();
    fs::remove(journal_);
    return reverted;
}

bool finish_interrupted_cleanups(const fs::path& policy_folder) {
    bool has_succeeded = true;
    for (const fs::path& journal : base::entries_of(policy_folder)) {
        if (!journal.filename().native().starts_with(journal_prefix)) continue;
        try {
            const auto content = base::parse_json(base::read_file(journal, max_journal_bytes, false));
            // An incomplete journal was cut off before the program started.
            if (content) clean_up_from_journal(policy_folder, *content);
            fs::remove(journal);
        } catch (const std::exception&) {
            has_succeeded = false;
        }
    }
    return has_succeeded;
}

std::vector<std::string> list_disabled_files(const fs::path& policy_folder) {
    finish_interrupted_cleanups(policy_folder);
    std::vector<std::string> paths;
    std::ifstream list{policy_folder / disabled_list_name};
    for (std::string path; std::getline(list, path, '\0');)
        paths.push_back(path);
    return paths;
}

}  // namespace programs

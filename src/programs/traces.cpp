#include "programs/traces.h"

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
#include "programs/quick_file.h"

namespace programs {

namespace {

namespace fs = std::filesystem;

constexpr const char* list_of_switched_off = "switched-off";
constexpr std::string_view note_name = "traces-";
constexpr std::size_t longest_note = 64 << 20;
constexpr off_t longest_settings = 1 << 20;
constexpr time_t time_of_stand_ins = 1'413'568'082;  // modification time that identifies stand-ins
constexpr const char* switched_off = ".switched-off-by-tavrel";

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
    return file ? base::read_open_file(file.get(), longest_settings) : "";
}

// Renames the file, so that it no longer runs automatically. Returns false if it doesn't exist.
bool switch_off(int folder, const std::string& name) {
    for (int number = 1;; ++number) {
        const std::string kept = name + switched_off + (number == 1 ? "" : "-" + std::to_string(number));
        struct stat status {};
        if (::fstatat(folder, kept.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0) continue;
        if (::renameat(folder, name.c_str(), folder, kept.c_str()) == 0) return true;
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
           status.st_nlink == 1 && status.st_size <= longest_settings &&
           are_harmless_settings(content_of(folder, "config"));
}
bool are_samples(int folder) {
    const base::Descriptor hooks = base::open_folder(folder, "hooks");
    const std::vector<fs::path> files = base::entries_of("/proc/self/fd/" + std::to_string(hooks.get()));
    return hooks &&
           std::ranges::all_of(files, [](const fs::path& file) { return file.extension() == ".sample"; });
}

class Removal {
  public:
    Removal(fs::path policy_folder, int root, const Before& before)
        : policy_folder_(std::move(policy_folder)),
          root_(root),
          owned_(root),
          top_(path_of(root)),
          before_(before) {}

    std::vector<std::string> take() {
        for (const Link& link : before_.links)
            put_back(link);
        base::or_say(
            "Some files that run by themselves could not be undone; look at the folder before you go on",
            [&] { find_new(root_, before_.repositories, [&](const Repository& one) { check(one); }); });
        // Other runs in this folder may still need the stand-ins for their covers. The last one removes them.
        if (::flock(root_, LOCK_EX | LOCK_NB) == 0) remove_empty();
        return std::move(undone_);
    }

    ~Removal() {
        if (switched_off_.empty()) return;
        std::ofstream list{policy_folder_ / list_of_switched_off, std::ios::app};
        for (const std::string& path : switched_off_)
            list << path << '\0';
    }
    Removal(const Removal&) = delete;

  private:
    void put_back(const Link& link) {
        const fs::path path = link.name;
        const base::Descriptor folder = base::open_folder(root_, path.parent_path());
        const std::string name = path.filename();
        if (!folder || target_of(folder.get(), name.c_str()) == link.target) return;
        if (switch_off(folder.get(), name)) switched_off_.push_back(link.name);
        if (::symlinkat(link.target.c_str(), folder.get(), name.c_str()) != 0)
            throw Failure{"A link that other programs follow could not be put back: " + link.name};
        undone_.push_back(link.name);
    }

    void check(const Repository& repository) {
        if (repository.is_link) {
            if (!leads_away(repository.folder)) take_from(repository, ".git");
            return;
        }
        take_from(repository, "commondir");
        if (!has_harmless_settings(repository.folder)) take_from(repository, "config");
        if (!are_samples(repository.folder)) take_from(repository, "hooks");
    }
    void take_from(const Repository& repository, const char* name) {
        if (!switch_off(repository.folder, name)) return;
        undone_.push_back(repository.path + name);
        switched_off_.push_back(repository.path + name);
    }

    // Whether ".git" refers to a repository that no program could have written, such as that of a linked work
    // tree.
    bool leads_away(int folder) const {
        std::string target = target_of(folder, ".git").value_or(content_of(folder, ".git"));
        if (target.starts_with("gitdir:")) target = base::trim(target.substr(7));
        const fs::path place = fs::weakly_canonical(path_of(folder) / target);
        return is_within(place, top_ / ".git") ||
               !(is_within(place, top_) || is_within(place, policy_folder_.parent_path()));
    }

    void remove_empty() const {
        for (const fs::path path : before_.missing) {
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
    const Before& before_;
    std::vector<std::string> undone_;
    std::vector<std::string> switched_off_;
};

std::string write_note(int root, const Before& before) {
    struct stat status {};
    ::fstat(root, &status);
    Json note{{"root", path_of(root).string()},
              {"identity", {status.st_dev, status.st_ino}},
              {"missing", before.missing},
              {"links", Json::array()},
              {"repositories", Json::array()}};
    for (const Link& link : before.links)
        note["links"].push_back({link.name, link.target});
    for (const Identity& one : before.repositories)
        note["repositories"].push_back({one.device, one.number});
    return base::write_json(note);
}

// Creates the files and folders on which covers are mounted. If one can't be created, mounting the cover
// fails.
void make_stand_ins(int root, const std::vector<std::string>& names) {
    for (const fs::path path : names | std::views::reverse) {
        const base::Descriptor folder = base::open_folder(root, path.parent_path());
        if (!folder) continue;
        const std::string name = path.filename();
        if (stands_for_file(path))
            base::Descriptor{::openat(folder.get(), name.c_str(), O_CREAT | O_EXCL | O_CLOEXEC, 0600)};
        else
            ::mkdirat(folder.get(), name.c_str(), 0700);
    }
    constexpr timespec time{time_of_stand_ins, 0};
    constexpr timespec times[] = {time, time};
    for (const fs::path path : names) {
        if (const base::Descriptor folder = base::open_folder(root, path.parent_path()))
            ::utimensat(folder.get(), path.filename().c_str(), times, AT_SYMLINK_NOFOLLOW);
    }
}

Identity read_identity(const Json& note) {
    return {note.at(0), note.at(1)};
}

void remove_noted(const fs::path& policy_folder, const Json& note) {
    const std::string root = note.at("root");
    const OpenFolder folder{AT_FDCWD, root.c_str()};
    if (!folder || folder.identity() != read_identity(note.at("identity"))) return;  // removed or replaced
    Before before{.missing = note.at("missing"), .links = {}, .repositories = {}};
    for (const Json& link : note.at("links"))
        before.links.push_back({link.at(0), link.at(1)});
    for (const Json& one : note.at("repositories"))
        before.repositories.insert(read_identity(one));
    Removal{policy_folder, folder.get(), before}.take();
}

}  // namespace

bool is_stand_in(const fs::path& path) {
    struct stat status {};
    std::error_code error;
    return ::lstat(path.c_str(), &status) == 0 && status.st_mtim.tv_sec == time_of_stand_ins &&
           !S_ISLNK(status.st_mode) && fs::is_empty(path, error) && !error;
}

bool stands_for_file(const fs::path& path) {
    return path.extension().native().starts_with(".json");
}

Traces::Traces(const fs::path& policy_folder, int root, Before before)
    : note_(policy_folder / (std::string{note_name} + base::new_uuid())),
      root_(root),
      before_(std::move(before)) {
    write_quick_file(note_, write_note(root_, before_));
    make_stand_ins(root_, before_.missing);
}

Traces::~Traces() {
    try {
        if (!was_tried_) remove();
    } catch (const std::exception&) {
        // The note remains for the process that removes the policy folder.
    }
}

std::vector<std::string> Traces::remove() {
    was_tried_ = true;
    std::vector<std::string> undone = Removal{note_.parent_path(), root_, before_}.take();
    fs::remove(note_);
    return undone;
}

bool remove_traces(const fs::path& policy_folder) {
    bool all = true;
    for (const fs::path& note : base::entries_of(policy_folder)) {
        if (!note.filename().native().starts_with(note_name)) continue;
        try {
            const auto noted = base::read_json(base::read_file(note, longest_note, false));
            // An incomplete note was cut off before the program started.
            if (noted) remove_noted(policy_folder, *noted);
            fs::remove(note);
        } catch (const std::exception&) {
            all = false;
        }
    }
    return all;
}

std::vector<std::string> list_switched_off(const fs::path& policy_folder) {
    remove_traces(policy_folder);
    std::vector<std::string> paths;
    std::ifstream list{policy_folder / list_of_switched_off};
    for (std::string path; std::getline(list, path, '\0');)
        paths.push_back(path);
    return paths;
}

}  // namespace programs

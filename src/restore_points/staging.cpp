#include "restore_points/staging.h"

#include <algorithm>
#include <array>
#include <fcntl.h>
#include <future>
#include <sys/stat.h>
#include <unistd.h>
#include <unordered_set>

#include "base/failure.h"
#include "base/files.h"
#include "base/text.h"
#include "restore_points/survey.h"

namespace restore_points {

namespace fs = std::filesystem;

namespace {

using Paths = std::vector<std::string>;

constexpr std::uint64_t max_file_bytes = 8 << 20;
constexpr std::uint64_t max_total_bytes = 64 << 20;
constexpr std::uint64_t max_files = 5'000;

// Files may change while they are read, so staging repeats until it finds nothing new, but only this often.
constexpr int max_status_checks = 8;
constexpr int max_attempts = 3;

constexpr std::size_t max_loose_files = 50;
constexpr std::uint64_t max_loose_bytes = 32 << 20;

Paths split_paths(std::string_view output) {
    Paths paths;
    for (const auto path : base::split(output, '\0')) {
        if (!path.empty()) paths.emplace_back(path);
    }
    return paths;
}

std::string join_paths(const Paths& paths) {
    std::string text;
    for (const auto& path : paths)
        text.append(path).push_back('\0');
    return text;
}

// Whether git's error output reports a full disk.
bool is_disk_full(std::string_view errors) {
    return std::ranges::any_of(
        std::array{"Out of diskspace", "No space left on device", "Disk quota exceeded"},
        [&](const char* words) { return errors.find(words) != std::string_view::npos; });
}

// Differences between the files and the index.
struct GitStatus {
    Paths deleted;
    Paths changed;
    Paths untracked;
    Paths repositories;  // nested ones, which git skips until the index has a file of theirs
    Paths ignored;
};

class Staging {
  public:
    Staging(const Store& store, const Tree& tree) : store_(store), tree_(tree) {}

    Coverage run() {
        const GitStatus last = stage_changes();
        auto surveying = std::async(std::launch::async, survey_folder, tree_.files, last.ignored);
        const Paths tracked =
            split_paths(store_.git(tree_, {"ls-files", "--cached", "--ignored", "--exclude-standard", "-z"}));
        auto survey = surveying.get();
        for (auto& path : survey.unreadable)
            omit(path, "unreadable");
        stage_ignored_work(survey.ignored_work, tracked);
        coverage_.excluded = std::move(survey.excluded);
        coverage_.empty_folders = std::move(survey.empty_folders);
        coverage_.owner_only = std::move(survey.owner_only);
        return std::move(coverage_);
    }

    // Brings the index entries of these paths up to date, also for new and deleted files. Unreadable files
    // are left out.
    void update_index(Paths paths) {
        omit_unreadable(paths, [this](const auto& path) { return can_open(path); });
        for (int attempt = 1; !paths.empty(); ++attempt) {
            Arguments arguments{"update-index", "--add", "--remove", "--replace", "-z", "--stdin"};
            // Writes many files directly into one pack. That is faster than an object file for each and needs
            // no packing later. If the disk is full, the partial pack is removed immediately.
            if (attempt == 1 && is_bulk(paths)) {
                arguments.insert(arguments.begin(),
                                 {"-c", "core.bigFileThreshold=1", "-c", "core.fsync=none"});
            }
            const auto outcome = store_.try_git(tree_, arguments, join_paths(paths));
            if (outcome.end_reason == platform::Outcome::exited && outcome.status == 0) return;
            if (is_disk_full(outcome.errors)) fail_with(outcome);
            // Either a file became unreadable while git was reading it, or git itself has a problem.
            const auto before = paths.size();
            omit_unreadable(paths, [this](const auto& path) { return can_read(path); });
            if (paths.size() == before && attempt >= max_attempts) fail_with(outcome);
        }
    }

    Coverage take_coverage() { return std::move(coverage_); }

  private:
    GitStatus read_status() {
        const Arguments status{"status",
                               "--porcelain",
                               "-z",
                               "--no-renames",
                               "--ignore-submodules=all",
                               "--untracked-files=all",
                               "--ignored=matching"};
        auto outcome = store_.try_git(tree_, status);
        if (outcome.status != 0) {
            // Rebuilds the index from the files, since a system crash may have damaged it.
            std::error_code ignored;
            fs::remove(store_.index_of(tree_), ignored);
            outcome.output = store_.git(tree_, status);
        }
        GitStatus found;
        for (const auto entry : base::split(outcome.output, '\0')) {
            if (entry.size() < 4) continue;
            const auto kind = entry.substr(0, 2);
            std::string path{entry.substr(3)};
            if (kind == "!!") {
                found.ignored.push_back(std::move(path));
            } else if (kind == "??") {
                (path.ends_with('/') ? found.repositories : found.untracked).push_back(std::move(path));
            } else if (kind[1] != ' ') {
                (kind[1] == 'D' || is_special(path) ? found.deleted : found.changed)
                    .push_back(std::move(path));
            }
        }
        return found;
    }

    GitStatus stage_changes() {
        std::unordered_set<std::string> tried;
        for (int status_checks = 1;; ++status_checks) {
            GitStatus seen = read_status();
            Paths fresh;
            const auto add = [&](const Paths& paths) {
                for (const auto& path : paths) {
                    if (tried.insert(path).second) fresh.push_back(path);
                }
            };
            remove_from_index(seen.deleted);
            add(seen.changed);
            add(seen.untracked);
            for (const auto& repository : seen.repositories) {
                if (tried.insert(repository).second) add(files_of_repository(repository).files);
            }
            // If a folder has replaced a file, git lists its content only once the index no longer has the
            // file.
            const bool hid_more = std::ranges::any_of(seen.deleted, [&](const auto& path) {
                std::error_code error;
                return fs::symlink_status(tree_.files / path, error).type() == fs::file_type::directory;
            });
            if ((fresh.empty() && !hid_more) || status_checks == max_status_checks) {
                for (const auto& path : seen.untracked)
                    omit(path, "unreadable");
                // The index contains nothing from these repositories, so git hasn't listed their ignored
                // files.
                for (const auto& repository : seen.repositories) {
                    auto content = files_of_repository(repository);
                    for (const auto& path : content.files)
                        omit(path, "unreadable");
                    std::ranges::move(content.ignored, std::back_inserter(seen.ignored));
                }
                return seen;
            }
            update_index(std::move(fresh));
        }
    }

    struct RepositoryContent {
        Paths files;
        Paths ignored;  // folders end with a slash
    };

    // Lists the files of a nested repository, level by level: ignored folders can be huge and are skipped.
    RepositoryContent files_of_repository(const std::string& repository) {
        RepositoryContent content;
        Paths folders{repository};
        while (!folders.empty()) {
            Paths entries;
            for (const auto& folder : folders) {
                std::error_code error;
                for (const auto& entry : fs::directory_iterator(tree_.files / folder, error)) {
                    if (entry.path().filename() != ".git")
                        entries.push_back(folder + entry.path().filename().string());
                }
            }
            folders.clear();
            const auto ignored = ignored_of(entries);
            for (auto& path : entries) {
                std::error_code error;
                const auto type = fs::symlink_status(tree_.files / path, error).type();
                const bool is_ignored = ignored.contains(path);
                if (type == fs::file_type::directory)
                    (is_ignored ? content.ignored : folders).push_back(path + '/');
                if (type == fs::file_type::regular || type == fs::file_type::symlink)
                    (is_ignored ? content.ignored : content.files).push_back(std::move(path));
            }
        }
        return content;
    }

    std::unordered_set<std::string> ignored_of(const Paths& paths) {
        if (paths.empty()) return {};
        // Git treats a colon at the beginning of a path specially, which "./" prevents.
        std::string input;
        for (const auto& path : paths)
            input.append("./").append(path).push_back('\0');
        const auto outcome = store_.try_git(tree_, {"check-ignore", "--no-index", "-z", "--stdin"}, input);
        if (outcome.status > 1) fail_with(outcome);  // 1: none of them is ignored
        std::unordered_set<std::string> ignored;
        for (const auto& path : split_paths(outcome.output))
            ignored.insert(path.substr(2));
        return ignored;
    }

    // Adds ignored files that are someone's work, within the limits. `in_index` lists ignored files that the
    // index already has.
    void stage_ignored_work(std::vector<WorkFile>& work, const Paths& in_index) {
        std::unordered_set<std::string> tracked;
        for (const auto& path : in_index) {
            struct stat status {};
            if (!is_work_path(path) || ::lstat((tree_.files / path).c_str(), &status) != 0) continue;
            if (!S_ISREG(status.st_mode)) continue;
            work.push_back({path, static_cast<std::uint64_t>(status.st_size)});
            tracked.insert(path);
        }
        std::ranges::sort(work, {}, &WorkFile::path);

        Paths added;
        Paths dropped;
        for (const auto& [path, size] : work) {
            const bool is_tracked = tracked.contains(path);
            if (const char* reason = reason_to_omit(size)) {
                omit(path, reason);
                if (is_tracked) dropped.push_back(path);
                continue;
            }
            ++coverage_.included;
            coverage_.bytes += size;
            if (!is_tracked) added.push_back(path);
        }
        remove_from_index(dropped);
        if (!added.empty()) update_index(std::move(added));
    }

    const char* reason_to_omit(std::uint64_t size) const {
        if (size > max_file_bytes) return "file-limit";
        if (coverage_.included == max_files) return "file-count";
        return coverage_.bytes + size > max_total_bytes ? "total-limit" : nullptr;
    }

    void remove_from_index(const Paths& paths) {
        if (paths.empty()) return;
        store_.git(tree_, {"update-index", "--force-remove", "-z", "--stdin"}, join_paths(paths));
    }

    void omit(const std::string& path, const char* reason) {
        if (omitted_.insert(path).second) coverage_.omitted.push_back({path, reason});
    }

    template <class Test>
    void omit_unreadable(Paths& paths, Test&& is_readable) {
        const auto [first, last] = std::ranges::stable_partition(paths, is_readable);
        const Paths unreadable(std::make_move_iterator(first), std::make_move_iterator(last));
        paths.erase(first, last);
        for (const auto& path : unreadable)
            omit(path, "unreadable");
        remove_from_index(unreadable);
    }

    bool is_bulk(const Paths& paths) const {
        if (paths.size() > max_loose_files) return true;
        std::uint64_t bytes = 0;
        for (const auto& path : paths) {
            struct stat status {};
            if (::lstat((tree_.files / path).c_str(), &status) == 0)
                bytes += static_cast<std::uint64_t>(status.st_size);
        }
        return bytes > max_loose_bytes;
    }

    // Whether the path is a pipe, a socket or the like. These have no content, and git fails if one has
    // replaced a file.
    bool is_special(const std::string& path) const {
        struct stat status {};
        return ::lstat((tree_.files / path).c_str(), &status) == 0 && !S_ISREG(status.st_mode) &&
               !S_ISLNK(status.st_mode) && !S_ISDIR(status.st_mode);
    }

    // Whether git can open the file. Also true for missing files, and for symlinks, which git reads without
    // following them.
    bool can_open(const std::string& path) const {
        return ::faccessat(AT_FDCWD, (tree_.files / path).c_str(), R_OK, AT_EACCESS | AT_SYMLINK_NOFOLLOW) ==
                   0 ||
               errno == ENOENT || errno == ENOTDIR;
    }

    bool can_read(const std::string& path) const {
        const base::Descriptor file{
            ::open((tree_.files / path).c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC)};
        if (!file) return errno == ENOENT || errno == ENOTDIR || errno == ELOOP;
        std::string buffer(1 << 20, '\0');
        ssize_t count = 0;
        while ((count = ::read(file.get(), buffer.data(), buffer.size())) > 0) {
        }
        return count == 0 || errno == EISDIR;
    }

    const Store& store_;
    const Tree& tree_;
    Coverage coverage_;
    std::unordered_set<std::string> omitted_;
};

// Parses entries such as ":100644 100644 <object before> <object now> M", each followed by the path.
std::vector<Difference> read_differences(std::string_view output) {
    std::vector<Difference> differences;
    const auto parts = base::split(output, '\0');
    for (std::size_t i = 0; i + 1 < parts.size(); i += 2) {
        const auto fields = base::split(parts[i], ' ');
        if (fields.size() != 5 || fields[4].empty()) throw Failure{"Cannot read restore point output"};
        differences.push_back({fields[4].front(), std::string{parts[i + 1]}, std::string{fields[1]},
                               std::string{fields[3]}, std::string{fields[2]}});
    }
    return differences;
}

// Whether the file exists, not counting paths through symlinks, which git doesn't see either.
bool exists_in_folder(const fs::path& folder, const fs::path& path) {
    fs::path path_so_far = folder;
    auto type = fs::file_type::directory;
    for (const auto& name : path) {
        if (type != fs::file_type::directory) return false;
        std::error_code error;
        type = fs::symlink_status(path_so_far /= name, error).type();
    }
    return type == fs::file_type::regular || type == fs::file_type::symlink;
}

}  // namespace

Coverage stage(const Store& store, const Tree& tree) {
    return Staging{store, tree}.run();
}

std::vector<Difference> compare(const Store& store, const Tree& tree, const std::string& id,
                                Coverage& coverage, Paths extra_paths) {
    const auto list = [&] {
        return read_differences(
            store.git(tree, {"diff-index", "--cached", "--raw", "-z", "--no-renames", "--abbrev=40", id}));
    };
    auto differences = list();
    Paths unstaged = std::move(extra_paths);
    std::erase_if(unstaged, [&](const auto& path) { return !exists_in_folder(tree.files, path); });
    for (const auto& [status, path, mode, object, before] : differences) {
        if (status == 'D' && exists_in_folder(tree.files, path)) unstaged.push_back(path);
    }
    if (unstaged.empty()) return differences;

    Staging staging{store, tree};
    staging.update_index(unstaged);
    const std::unordered_set<std::string> staged(unstaged.begin(), unstaged.end());
    std::erase_if(coverage.omitted, [&](const auto& omission) { return staged.contains(omission.path); });
    std::ranges::move(staging.take_coverage().omitted, std::back_inserter(coverage.omitted));
    return list();
}

std::vector<std::string> omitted_paths(const Coverage& coverage) {
    std::vector<std::string> paths;
    for (const auto& omission : coverage.omitted)
        paths.push_back(omission.path);
    return paths;
}

std::vector<std::string> uncovered_paths(const Coverage& coverage) {
    auto paths = omitted_paths(coverage);
    paths.insert(paths.end(), coverage.excluded.begin(), coverage.excluded.end());
    return paths;
}

std::vector<Difference> remove_differences(std::vector<Difference> differences,
                                           const std::vector<std::string>& excluded_paths) {
    const std::unordered_set<std::string_view> names(excluded_paths.begin(), excluded_paths.end());
    std::erase_if(differences, [&](const Difference& difference) {
        std::string_view path = difference.path;
        for (;;) {
            if (names.contains(path)) return true;
            const auto slash = path.rfind('/');
            if (slash == std::string_view::npos) return false;
            path = path.substr(0, slash);
        }
    });
    return differences;
}

}  // namespace restore_points

#include "restore_points/survey.h"

#include <algorithm>
#include <cerrno>
#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unordered_set>

#include "base/files.h"
#include "base/text.h"
#include "restore_points/work_files.h"

namespace restore_points {

namespace {

enum class Kind { folder, file, link, special };

struct Entry {
    std::string name;
    Kind kind;
    bool is_private;  // only its owner has access
};

Kind kind_of(mode_t mode) {
    if (S_ISDIR(mode)) return Kind::folder;
    if (S_ISREG(mode)) return Kind::file;
    return S_ISLNK(mode) ? Kind::link : Kind::special;
}

class Surveyor {
  public:
    Surveyor(const std::filesystem::path& folder, const std::vector<std::string>& ignored)
        : root_(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)),
          ignored_(ignored.begin(), ignored.end()) {
        visit("", false);
        for (const auto& path : ignored)
            classify_ignored(path);
    }

    Survey take() { return std::move(survey_); }

  private:
    // Returns the folder's entries; empty if it is missing. If it can't be listed, adds it to the unreadable
    // folders.
    std::vector<Entry> list(const std::string& path) {
        std::vector<Entry> entries;
        const int file = ::openat(root_.get(), path.empty() ? "." : path.c_str(),
                                  O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
        DIR* const folder = file < 0 ? nullptr : ::fdopendir(file);
        if (!folder) {
            if (errno != ENOENT && errno != ENOTDIR) survey_.unreadable.push_back(without_slash(path));
            return entries;
        }
        while (const dirent* const entry = ::readdir(folder)) {
            const std::string_view name = entry->d_name;
            if (name == "." || name == "..") continue;
            struct stat status {};
            if (::fstatat(::dirfd(folder), entry->d_name, &status, AT_SYMLINK_NOFOLLOW) != 0) {
                if (errno == ENOENT || entry->d_type == DT_UNKNOWN) continue;
                status.st_mode = DTTOIF(entry->d_type) | 0777;  // the folder can be listed, but not searched
            }
            entries.push_back({std::string{name}, kind_of(status.st_mode), (status.st_mode & 0077) == 0});
        }
        ::closedir(folder);
        return entries;
    }

    void visit(const std::string& path, bool in_private_folder) {
        const auto unreadable = survey_.unreadable.size();
        const auto entries = list(path);
        const bool is_empty =
            std::ranges::none_of(entries, [&](const Entry& entry) { return is_included(path, entry); });
        if (is_empty && !path.empty() && unreadable == survey_.unreadable.size()) {
            survey_.empty_folders.push_back(without_slash(path));
        }
        for (const auto& [name, kind, is_private] : entries) {
            // A repository's own history is not part of the folder's content.
            if (name == ".git" || kind == Kind::special) {
                survey_.excluded.push_back(path + name);
                continue;
            }
            const bool is_folder = kind == Kind::folder;
            if (ignored_.contains(path + name + (is_folder ? "/" : ""))) continue;
            if (is_private && !in_private_folder) survey_.owner_only.push_back(path + name);
            if (is_folder) visit(path + name + '/', is_private || in_private_folder);
        }
    }

    bool is_included(const std::string& path, const Entry& entry) const {
        if (entry.name == ".git" || entry.kind == Kind::special) return false;
        return !ignored_.contains(path + entry.name + (entry.kind == Kind::folder ? "/" : ""));
    }

    void classify_ignored(const std::string& path) {
        if (path.ends_with('/')) {
            visit_ignored(path);
        } else if (!is_work_path(path) || !add_work_file(path)) {
            survey_.excluded.push_back(path);
        }
    }

    // Looks for work in an ignored folder. Skips folders that can't contain any: a package folder can have a
    // hundred thousand files.
    void visit_ignored(const std::string& path) {
        const auto work_before = survey_.ignored_work.size();
        const auto excluded_before = survey_.excluded.size();
        if (is_work_path(path + "x.md")) {
            for (const auto& [name, kind, is_private] : list(path)) {
                if (kind == Kind::folder) {
                    visit_ignored(path + name + '/');
                } else if (kind != Kind::file || !is_work_file(name) || !add_work_file(path + name)) {
                    survey_.excluded.push_back(path + name);
                }
            }
        }
        if (survey_.ignored_work.size() != work_before) return;
        survey_.excluded.resize(excluded_before);
        survey_.excluded.push_back(without_slash(path));
    }

    bool add_work_file(const std::string& path) {
        struct stat status {};
        if (::fstatat(root_.get(), path.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0) return false;
        if (!S_ISREG(status.st_mode)) return false;
        survey_.ignored_work.push_back({path, static_cast<std::uint64_t>(status.st_size)});
        return true;
    }

    static std::string without_slash(const std::string& path) {
        return path.ends_with('/') ? path.substr(0, path.size() - 1) : path;
    }

    base::Descriptor root_;
    std::unordered_set<std::string> ignored_;
    Survey survey_;
};

}  // namespace

bool is_work_path(std::string_view path) {
    const auto names = base::split(path, '/');
    for (std::size_t i = 0; i + 1 < names.size(); ++i) {
        if (!may_contain_work(names[i])) return false;
    }
    return is_work_file(names.back());
}

Survey survey_folder(const std::filesystem::path& folder, const std::vector<std::string>& ignored) {
    return Surveyor{folder, ignored}.take();
}

}  // namespace restore_points

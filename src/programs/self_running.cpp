#include "programs/self_running.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <set>
#include <sys/stat.h>
#include <unistd.h>

#include "base/failure.h"
#include "base/ids.h"
#include "base/open_files.h"
#include "programs/look.h"
#include "programs/quick_file.h"

namespace programs {

namespace {

namespace fs = std::filesystem;
using platform::Cover;

constexpr std::size_t most_entries = 2000;
constexpr std::uintmax_t largest_file = 4 << 20;

constexpr const char* names[] = {".claude", ".vscode", ".cursor",  ".agents",
                                 ".codex",  ".gemini", ".mcp.json"};
constexpr const char* names_in_repository[] = {".git/hooks", ".git/config"};

fs::file_type type_of(const fs::path& path) {
    std::error_code error;
    return fs::symlink_status(path, error).type();
}

bool is_file(const fs::path& path) {
    return path.filename() == ".mcp.json";
}

std::set<fs::path> files_below(const fs::path& top) {
    std::set<fs::path> files;
    if (type_of(top) != fs::file_type::directory) {
        if (type_of(top) != fs::file_type::not_found) files.insert("");
        return files;
    }
    std::error_code error;
    for (fs::recursive_directory_iterator entry{top, error}, end; !error && entry != end;
         entry.increment(error)) {
        if (entry->symlink_status().type() != fs::file_type::directory)
            files.insert(entry->path().lexically_relative(top));
    }
    return files;
}

fs::path inside(const fs::path& top, const fs::path& file) {
    return file.empty() ? top : top / file;
}

std::string content_of(const fs::path& path) {
    if (type_of(path) == fs::file_type::symlink) return "link to " + fs::read_symlink(path).string();
    try {
        return base::read_file(path, largest_file, false);
    } catch (const std::exception&) {
        return "unreadable " + base::new_uuid();  // so different from everything
    }
}

// Moves the entry out of the folder, whatever it is by now. False when there is none.
bool move_aside(int folder, const char* name, int aside) {
    if (::renameat(folder, name, aside, base::new_uuid().c_str()) == 0) return true;
    if (errno == ENOENT) return false;
    throw Failure{
        "Some files that run by themselves could not be undone; look at the folder before you go on"};
}

}  // namespace

SelfRunning::SelfRunning(const fs::path& root, const fs::path& copies) : root_(root), copies_(copies) {
    cover_repository();
    for (const char* const name : names)
        cover(name);
}

// Git follows more of its files than hooks and settings, so a repository can only be read.
void SelfRunning::cover_repository() {
    const fs::path repository = root_ / ".git";
    const fs::file_type type = type_of(repository);
    if (type == fs::file_type::not_found) {
        covers_.push_back({repository, Cover::nothing, {}});
        missing_.push_back(".git");
    } else if (type == fs::file_type::symlink) {
        links_.push_back({".git", fs::read_symlink(repository).string()});
    } else {
        covers_.push_back({repository, Cover::read_only, repository});
        for (const char* const name : names_in_repository) {
            const fs::file_type inner = type_of(root_ / name);
            if (inner == fs::file_type::regular || inner == fs::file_type::directory)
                show_copy(name, root_ / name);
        }
    }
}

void SelfRunning::cover(const std::string& name) {
    const fs::path path = root_ / name;
    const fs::file_type type = type_of(path);
    if (type == fs::file_type::symlink) {
        links_.push_back({name, fs::read_symlink(path).string()});
        // Nothing can be mounted on a link; where it leads in the folder is read-only.
        std::error_code error;
        const fs::path target = fs::canonical(path, error);
        if (!error && base::is_inside(target, root_) && target != root_)
            covers_.push_back({target, Cover::read_only, target});
        return;
    }
    if (type == fs::file_type::not_found) missing_.push_back(name);
    show_copy(name, path);
}

// A copy that would be too large is none: the program can then only read what is there.
void SelfRunning::show_copy(const std::string& name, const fs::path& original) {
    const fs::path copy = copies_ / std::to_string(kept_.size());
    const fs::file_type type = type_of(original);
    try {
        if (type == fs::file_type::not_found && is_file(original)) {
            write_quick_file(copy, "");
        } else if (type == fs::file_type::regular) {
            if (++entries_ > most_entries) throw Failure{"Too many files"};
            base::copy_file(original, copy, largest_file);
        } else {
            base::make_private_folder(copy);
            if (type == fs::file_type::directory) copy_folder(original, copy);
        }
    } catch (const std::exception&) {
        covers_.push_back({original, Cover::read_only, original});
        return;
    }
    covers_.push_back({original, Cover::writable, copy});
    kept_.push_back({name, original, copy});
}

void SelfRunning::copy_folder(const fs::path& original, const fs::path& copy) {
    for (fs::recursive_directory_iterator entry{original}, end; entry != end; ++entry) {
        if (++entries_ > most_entries) throw Failure{"Too many files"};
        const fs::path target = copy / entry->path().lexically_relative(original);
        const fs::file_type type = entry->symlink_status().type();
        if (type == fs::file_type::directory)
            base::make_private_folder(target);
        else if (type == fs::file_type::symlink)
            fs::create_symlink(fs::read_symlink(entry->path()), target);
        else
            base::copy_file(entry->path(), target, largest_file);
    }
}

std::vector<std::string> SelfRunning::changed() const {
    std::vector<std::string> changed;
    for (const Copy& kept : kept_) {
        std::set<fs::path> files = files_below(kept.copy);
        if (type_of(kept.original) != fs::file_type::not_found) files.merge(files_below(kept.original));
        for (const fs::path& file : files) {
            const fs::path now = inside(kept.copy, file);
            const fs::path before = inside(kept.original, file);
            const bool was_nothing = type_of(before) == fs::file_type::not_found;
            // An empty file stands for the one that is missing.
            if (was_nothing && file.empty() && content_of(now).empty()) continue;
            if (!was_nothing && type_of(now) != fs::file_type::not_found &&
                content_of(now) == content_of(before))
                continue;
            changed.push_back(inside(kept.name, file).string());
        }
    }
    std::ranges::sort(changed);
    return changed;
}

std::vector<std::string> SelfRunning::put_back(int root, int aside,
                                               const std::vector<std::string>& known_repositories) const {
    std::vector<std::string> undone;
    for (const Link& link : links_) {
        char target[4096];
        const ssize_t length = ::readlinkat(root, link.name.c_str(), target, sizeof target);
        if (length >= 0 && link.target == std::string_view{target, static_cast<std::size_t>(length)})
            continue;
        move_aside(root, link.name.c_str(), aside);
        if (::symlinkat(link.target.c_str(), root, link.name.c_str()) != 0)
            throw Failure{"A link that other programs follow could not be put back: " + link.name};
        undone.push_back(link.name);
    }
    for (const std::string& repository : find_repositories(root)) {
        const auto is_within = [&](const std::string& known) {
            return repository == known || repository.starts_with(known + "/");
        };
        if (std::ranges::any_of(known_repositories, is_within)) continue;
        const base::Descriptor folder = base::open_folder(root, repository);
        if (!folder) continue;
        for (const char* const name : {"config", "config.worktree", "hooks", "commondir"}) {
            if (move_aside(folder.get(), name, aside)) undone.push_back(repository + "/" + name);
        }
    }
    return undone;
}

void SelfRunning::remove_empty(int root) const {
    for (const std::string& name : missing_) {
        struct stat status {};
        if (::fstatat(root, name.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0) continue;
        if (S_ISDIR(status.st_mode)) ::unlinkat(root, name.c_str(), AT_REMOVEDIR);  // only when it is empty
        if (S_ISREG(status.st_mode) && status.st_size == 0) ::unlinkat(root, name.c_str(), 0);
    }
}

}  // namespace programs

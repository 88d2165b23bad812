#include "programs/autorun_copies.h"

#include <algorithm>
#include <set>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "programs/autorun_paths.h"
#include "programs/unsynced_file.h"

namespace programs {

namespace {

namespace fs = std::filesystem;
using platform::Mount;

constexpr std::size_t max_entries = 2000;
constexpr std::uintmax_t max_file_bytes = 4 << 20;

// Entries of the project's own .git that are replaced with private copies.
constexpr const char* names_in_repository[] = {"hooks", "config"};
constexpr const char* names_of_bare_repository[] = {"commondir", "config", "hooks"};

fs::file_type type_of(const fs::path& path) {
    std::error_code error;
    return fs::symlink_status(path, error).type();
}

bool is_missing(const fs::path& path) {
    return type_of(path) == fs::file_type::not_found || is_mount_point(path);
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
        return base::read_file(path, max_file_bytes, false);
    } catch (const std::exception&) {
        return "unreadable " + base::new_uuid();  // differs from everything
    }
}

}  // namespace

AutorunCopies::AutorunCopies(const fs::path& root, const FolderScan& found, const fs::path& copies)
    : root_(root), copies_(copies), known_repositories_(found.known_repositories) {
    protect_repository();
    for (const std::string_view name : autorun_names) {
        if (name != ".git") protect(std::string{name});
    }
    if (type_of(root_ / "HEAD") == fs::file_type::regular &&
        type_of(root_ / "objects") == fs::file_type::directory) {
        for (const char* const name : names_of_bare_repository)
            protect(name);
    }
    std::vector<fs::path> further = find_autorun_paths(root_);
    for (const auto* const list : {&found.repositories, &found.links}) {
        for (const fs::path repository : *list) {
            if (repository.filename() == ".git")
                std::ranges::copy(find_autorun_paths(root_, repository.parent_path()),
                                  std::back_inserter(further));
        }
    }
    for (const fs::path& path : further)
        protect(path);
    for (const std::string& link : found.links)
        links_.push_back({link, fs::read_symlink(root_ / link)});
}

// Makes the project's repository read-only except for the copies, since git also follows other files than
// hooks and settings.
void AutorunCopies::protect_repository() {
    const fs::path repository = root_ / ".git";
    if (type_of(repository) == fs::file_type::symlink) {
        links_.push_back({".git", fs::read_symlink(repository)});
    } else if (is_missing(repository)) {
        mounts_.push_back({repository, Mount::empty, {}});
        mount_points_.emplace_back(".git");
    } else {
        mounts_.push_back({repository, Mount::read_only, repository});
        for (const char* const name : names_in_repository) {
            const fs::path inner = repository / name;
            if (type_of(inner) == fs::file_type::regular || type_of(inner) == fs::file_type::directory)
                mount_copy(fs::path{".git"} / name, inner);
        }
    }
}

void AutorunCopies::protect(const fs::path& name) {
    const fs::path path = root_ / name;
    if (type_of(path) == fs::file_type::symlink) {  // nothing can be mounted on a symlink
        links_.push_back({name, fs::read_symlink(path)});
        return;
    }
    fs::path parent = name.parent_path();
    std::vector<std::string> missing_folders;
    for (; type_of(root_ / parent) == fs::file_type::not_found; parent = parent.parent_path())
        missing_folders.push_back(parent);
    const fs::path folder = parent.empty() ? root_ : root_ / parent;
    if (!fs::is_directory(folder) || fs::canonical(folder) != folder)
        return;  // protected at the link's target
    if (is_missing(path)) mount_points_.push_back(name);
    std::ranges::move(missing_folders, std::back_inserter(mount_points_));
    mount_copy(name, path);
}

// Mounts a private copy over the original. If that would be too large, the program can only read the
// original.
void AutorunCopies::mount_copy(const std::string& name, const fs::path& original) {
    const fs::path copy = copies_ / std::to_string(mounted_copies_.size());
    const fs::file_type type = type_of(original);
    const std::size_t entries_before = entries_;
    try {
        if (type == fs::file_type::not_found && is_file_mount_point(original)) {
            write_unsynced_file(copy, "");
        } else if (type == fs::file_type::regular) {
            if (++entries_ > max_entries) throw Failure{"Too many files"};
            base::copy_file(original, copy, max_file_bytes);
        } else {
            base::make_private_folder(copy);
            if (type == fs::file_type::directory) copy_folder(original, copy);
        }
    } catch (const std::exception&) {
        fs::remove_all(copy);
        entries_ = entries_before;
        mounts_.push_back({original, Mount::read_only, original});
        return;
    }
    mounts_.push_back({original, Mount::writable, copy});
    mounted_copies_.push_back({name, original, copy});
}

void AutorunCopies::copy_folder(const fs::path& original, const fs::path& copy) {
    for (fs::recursive_directory_iterator entry{original}, end; entry != end; ++entry) {
        if (++entries_ > max_entries) throw Failure{"Too many files"};
        const fs::path target = copy / entry->path().lexically_relative(original);
        const fs::file_type type = entry->symlink_status().type();
        if (type == fs::file_type::directory)
            base::make_private_folder(target);
        else if (type == fs::file_type::symlink)
            fs::create_symlink(fs::read_symlink(entry->path()), target);
        else
            base::copy_file(entry->path(), target, max_file_bytes);
    }
}

std::vector<std::string> AutorunCopies::changed() const {
    std::vector<std::string> changed;
    for (const Copy& mounted : mounted_copies_) {
        std::set<fs::path> files = files_below(mounted.copy);
        if (type_of(mounted.original) != fs::file_type::not_found) files.merge(files_below(mounted.original));
        for (const fs::path& file : files) {
            const fs::path now = inside(mounted.copy, file);
            const fs::path before = inside(mounted.original, file);
            const bool was_missing = type_of(before) == fs::file_type::not_found;
            // An empty file only stands in for a missing one.
            if (was_missing && file.empty() && content_of(now).empty()) continue;
            if (!was_missing && type_of(now) != fs::file_type::not_found &&
                content_of(now) == content_of(before))
                continue;
            changed.push_back(inside(mounted.name, file).string());
        }
    }
    std::ranges::sort(changed);
    return changed;
}

}  // namespace programs

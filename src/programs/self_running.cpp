#include "programs/self_running.h"

#include <algorithm>
#include <set>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "programs/quick_file.h"
#include "programs/self_running_paths.h"

namespace programs {

namespace {

namespace fs = std::filesystem;
using platform::Cover;

constexpr std::size_t most_entries = 2000;
constexpr std::uintmax_t largest_file = 4 << 20;

// Entries of the project's own .git that are replaced with private copies.
constexpr const char* names_in_repository[] = {"hooks", "config"};
constexpr const char* names_of_bare_repository[] = {"commondir", "config", "hooks"};

fs::file_type type_of(const fs::path& path) {
    std::error_code error;
    return fs::symlink_status(path, error).type();
}

bool has_nothing(const fs::path& path) {
    return type_of(path) == fs::file_type::not_found || is_stand_in(path);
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
        return "unreadable " + base::new_uuid();  // differs from everything
    }
}

}  // namespace

SelfRunning::SelfRunning(const fs::path& root, const Found& found, const fs::path& copies)
    : root_(root), copies_(copies), known_(found.known) {
    cover_repository();
    for (const std::string_view name : self_running_names) {
        if (name != ".git") cover(std::string{name});
    }
    if (type_of(root_ / "HEAD") == fs::file_type::regular &&
        type_of(root_ / "objects") == fs::file_type::directory) {
        for (const char* const name : names_of_bare_repository)
            cover(name);
    }
    std::vector<fs::path> further = further_self_running(root_);
    for (const auto* const list : {&found.repositories, &found.links}) {
        for (const fs::path repository : *list) {
            if (repository.filename() == ".git")
                std::ranges::copy(further_self_running(root_, repository.parent_path()),
                                  std::back_inserter(further));
        }
    }
    for (const fs::path& path : further)
        cover(path);
    for (const std::string& link : found.links)
        links_.push_back({link, fs::read_symlink(root_ / link)});
}

// Makes the project's repository read-only except for the copies, since git also follows other files than
// hooks and settings.
void SelfRunning::cover_repository() {
    const fs::path repository = root_ / ".git";
    if (type_of(repository) == fs::file_type::symlink) {
        links_.push_back({".git", fs::read_symlink(repository)});
    } else if (has_nothing(repository)) {
        covers_.push_back({repository, Cover::nothing, {}});
        missing_.emplace_back(".git");
    } else {
        covers_.push_back({repository, Cover::read_only, repository});
        for (const char* const name : names_in_repository) {
            const fs::path inner = repository / name;
            if (type_of(inner) == fs::file_type::regular || type_of(inner) == fs::file_type::directory)
                show_copy(fs::path{".git"} / name, inner);
        }
    }
}

void SelfRunning::cover(const fs::path& name) {
    const fs::path path = root_ / name;
    if (type_of(path) == fs::file_type::symlink) {  // nothing can be mounted on a symlink
        links_.push_back({name, fs::read_symlink(path)});
        return;
    }
    fs::path there = name.parent_path();
    std::vector<std::string> made;
    for (; type_of(root_ / there) == fs::file_type::not_found; there = there.parent_path())
        made.push_back(there);
    const fs::path folder = there.empty() ? root_ : root_ / there;
    if (!fs::is_directory(folder) || fs::canonical(folder) != folder) return;  // covered at the link's target
    if (has_nothing(path)) missing_.push_back(name);
    std::ranges::move(made, std::back_inserter(missing_));
    show_copy(name, path);
}

// Mounts a private copy over the original. If that would be too large, the program can only read the
// original.
void SelfRunning::show_copy(const std::string& name, const fs::path& original) {
    const fs::path copy = copies_ / std::to_string(kept_.size());
    const fs::file_type type = type_of(original);
    const std::size_t entries_before = entries_;
    try {
        if (type == fs::file_type::not_found && stands_for_file(original)) {
            write_quick_file(copy, "");
        } else if (type == fs::file_type::regular) {
            if (++entries_ > most_entries) throw Failure{"Too many files"};
            base::copy_file(original, copy, largest_file);
        } else {
            base::make_private_folder(copy);
            if (type == fs::file_type::directory) copy_folder(original, copy);
        }
    } catch (const std::exception&) {
        fs::remove_all(copy);
        entries_ = entries_before;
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
            // An empty file only stands in for a missing one.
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

}  // namespace programs

#include "restore_points/file_replacement.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/failure.h"
#include "base/open_files.h"
#include "base/text.h"

namespace restore_points {

namespace fs = std::filesystem;

namespace {

// Restore points exclude this folder, so what a crash leaves there never counts as the user's.
constexpr const char* temporary_folder_name = ".tavrel-program-tmp";
constexpr const char* extracted_folder_name = "restored";

// File in the store with the folder's path, while the folder contains temporary files. Used to remove them
// after a crash.
constexpr const char* marker_name = "placing";

fs::file_type type_of(const fs::path& path) {
    std::error_code error;
    return fs::symlink_status(path, error).type();
}

// Opens the parent folder of a file without following symlinks. `create` creates missing folders.
base::Descriptor open_parent(const fs::path& folder, const std::string& path, bool create) {
    const base::Descriptor top{::open(folder.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC)};
    if (!top) return {};
    return base::open_folder(top.get(), fs::path{path}.parent_path(), create);
}

// Removes all folders without files, including `top`.
void remove_empty_folders(const fs::path& top) {
    std::error_code ignored;
    for (const auto& entry : fs::directory_iterator(top, ignored)) {
        if (entry.is_directory(ignored) && !entry.is_symlink(ignored)) remove_empty_folders(entry.path());
    }
    ::rmdir(top.c_str());
}

}  // namespace

FileReplacement::FileReplacement(const Store& store, std::vector<std::string> removals,
                                 std::vector<std::string> writes, fs::path index)
    : store_(store),
      removals_(std::move(removals)),
      writes_(std::move(writes)),
      removed_(removals_.begin(), removals_.end()),
      index_(std::move(index)),
      temporary_folder_(store.folder() / temporary_folder_name / extracted_folder_name) {
    for (const auto& path : writes_) {
        if (type_of(store.folder() / path) == fs::file_type::not_found) missing_.insert(path);
    }
}

FileReplacement::~FileReplacement() {
    std::error_code ignored;
    remove_temporary_files(store_.folder());
    fs::remove(store_.path() / marker_name, ignored);
}

void remove_temporary_files(const fs::path& folder) {
    std::error_code ignored;
    if (type_of(folder / temporary_folder_name) != fs::file_type::directory) return;
    fs::remove_all(folder / temporary_folder_name / extracted_folder_name, ignored);
    ::rmdir((folder / temporary_folder_name).c_str());
}

void remove_temporary_files_of_store(const fs::path& store) {
    std::error_code error;
    const fs::path marker = store / marker_name;
    if (!fs::exists(marker, error)) return;
    const fs::path folder = base::read_file(marker, 1 << 16);
    if (!fs::exists(folder, error)) return;  // perhaps on a disk that isn't mounted
    remove_temporary_files(folder);
    fs::remove(marker, error);
}

std::optional<FileReplacement::Blocker> FileReplacement::find_blocker() const {
    for (const auto& path : removals_) {
        if (auto blocker = find_blocker_above(path)) return blocker;
    }
    for (const auto& path : writes_) {
        if (auto blocker = find_blocker_above(path)) return blocker;
        const auto target = store_.folder() / path;
        if (type_of(target) == fs::file_type::directory && contains_other_files(target))
            return Blocker{path, false};
    }
    return {};
}

std::optional<FileReplacement::Blocker> FileReplacement::find_blocker_above(const std::string& path) const {
    for (auto slash = path.find('/'); slash != std::string::npos; slash = path.find('/', slash + 1)) {
        const std::string parent = path.substr(0, slash);
        const auto type = type_of(store_.folder() / parent);
        if (type == fs::file_type::directory) continue;
        // Removals come first and make room for the folder.
        if (type == fs::file_type::not_found || removed_.contains(parent)) return {};
        return Blocker{path, type == fs::file_type::symlink};
    }
    return {};
}

bool FileReplacement::contains_other_files(const fs::path& folder) const {
    std::error_code error;
    for (const auto& entry : fs::directory_iterator(folder, error)) {
        if (type_of(entry.path()) == fs::file_type::directory) {
            if (contains_other_files(entry.path())) return true;
        } else if (!removed_.contains(entry.path().lexically_relative(store_.folder()).string())) {
            return true;
        }
    }
    return static_cast<bool>(error);
}

void FileReplacement::extract_new_files() {
    if (writes_.empty()) return;
    const auto parent = temporary_folder_.parent_path();
    base::or_fail("Cannot prepare restore index",
                  [&] { base::write_file(store_.path() / marker_name, store_.folder().native()); });
    std::error_code error;
    if (type_of(parent) == fs::file_type::directory) fs::remove_all(temporary_folder_, error);
    fs::create_directory(parent, error);
    if (type_of(parent) != fs::file_type::directory || ::mkdir(temporary_folder_.c_str(), 0700) != 0) {
        throw Failure{"Cannot prepare restore index"};
    }
    std::string input;
    for (const auto& path : writes_)
        input.append(path).push_back('\0');
    const std::string prefix =
        "--prefix=" + (fs::path{temporary_folder_name} / extracted_folder_name / "").string();
    store_.git({store_.folder(), index_}, {"checkout-index", "--force", prefix, "-z", "--stdin"}, input);
}

bool FileReplacement::is_outdated() const {
    const auto is_there = [&](const auto& path) {
        return type_of(store_.folder() / path) != fs::file_type::not_found;
    };
    if (std::ranges::any_of(missing_, is_there)) return true;
    const std::unordered_set<std::string_view> written(writes_.begin(), writes_.end());
    const std::string changed = store_.git(store_.own_tree(), {"diff-files", "--name-only", "-z"});
    return std::ranges::any_of(base::split(changed, '\0'), [&](std::string_view path) {
        return written.contains(path) || removed_.contains(std::string{path});
    });
}

void FileReplacement::remove() {
    for (const auto& path : removals_) {
        const auto parent = open_parent(store_.folder(), path, false);
        const std::string name = fs::path{path}.filename().string();
        const bool is_gone =
            parent ? ::unlinkat(parent.get(), name.c_str(), 0) == 0 || errno == ENOENT || errno == EISDIR
                   : errno == ENOENT;
        if (!is_gone) throw Failure{"Cannot remove " + path};
    }
}

void FileReplacement::write() {
    for (const auto& path : writes_)
        write_file(path);
    // Afterwards, the caller may delete the work copy. Syncing the store isn't enough: the folder can be on
    // another disk.
    base::sync_disk_of(store_.folder());
}

void FileReplacement::write_file(const std::string& path) {
    const auto source = temporary_folder_ / path;
    const auto target = store_.folder() / path;
    if (type_of(target) == fs::file_type::directory) remove_empty_folders(target);

    const auto parent = open_parent(store_.folder(), path, true);
    if (!parent) throw Failure{"Cannot create the folder for " + path};
    const std::string name = fs::path{path}.filename().string();

    // Keeps the permissions of the existing file, so that a private one stays private.
    struct stat before {};
    struct stat after {};
    if (::fstatat(parent.get(), name.c_str(), &before, AT_SYMLINK_NOFOLLOW) == 0 && S_ISREG(before.st_mode) &&
        ::lstat(source.c_str(), &after) == 0 && S_ISREG(after.st_mode)) {
        const mode_t permissions = before.st_mode & 0666;
        const mode_t execute_bits = (after.st_mode & 0100) ? (permissions & 0444) >> 2 : 0;
        ::chmod(source.c_str(), permissions | execute_bits);
    }

    if (::renameat(AT_FDCWD, source.c_str(), parent.get(), name.c_str()) == 0) return;
    if (errno != EXDEV) throw Failure{"Cannot write " + path};
    // Another disk is mounted inside the folder.
    base::or_fail(("Cannot write " + path).c_str(), [&] {
        const auto temporary_path = target.parent_path() / (".tavrel-" + name.substr(0, 200));
        fs::copy(source, temporary_path,
                 fs::copy_options::copy_symlinks | fs::copy_options::overwrite_existing);
        fs::rename(temporary_path, target);
    });
}

void restrict_to_owner(const fs::path& top, const std::vector<std::string>& paths) {
    for (const auto& path : paths) {
        const auto parent = open_parent(top, path, false);
        const std::string name = fs::path{path}.filename().string();
        struct stat status {};
        if (!parent || ::fstatat(parent.get(), name.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0) continue;
        if (S_ISREG(status.st_mode) || S_ISDIR(status.st_mode))
            ::fchmodat(parent.get(), name.c_str(), status.st_mode & 0700, 0);
    }
}

void make_empty_folders(const fs::path& top, const std::vector<std::string>& paths) {
    for (const auto& path : paths)
        open_parent(top, path + "/.", true);
}

}  // namespace restore_points

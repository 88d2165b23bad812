#include "tools/source/walk.h"

#include <dirent.h>
#include <fcntl.h>
#include <unistd.h>

#include "attachments/folder_scan.h"
#include "base/failure.h"
#include "base/open_files.h"

namespace source {

namespace {

using Visit = std::function<bool(const std::string& path, const struct stat& status)>;

// Returns false if `visit` has ended the walk.
bool walk_folder(int parent, const char* name, const std::string& prefix, const Visit& visit,
                 const std::function<bool(const std::string& path)>& is_denied) {
    const int opened = ::openat(parent, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
    const std::unique_ptr<DIR, int (*)(DIR*)> folder{opened < 0 ? nullptr : ::fdopendir(opened), ::closedir};
    if (!folder) return true;
    while (const dirent* const entry = ::readdir(folder.get())) {
        const std::string_view own = entry->d_name;
        if (own == "." || own == ".." || attachments::is_unlisted(own) || is_sensitive(own)) continue;
        struct stat status {};
        if (::fstatat(opened, entry->d_name, &status, AT_SYMLINK_NOFOLLOW) != 0) continue;
        const std::string path = prefix + entry->d_name;
        if (is_denied(path)) continue;
        if (S_ISDIR(status.st_mode) && !walk_folder(opened, entry->d_name, path + '/', visit, is_denied))
            return false;
        const bool is_readable_file =
            S_ISREG(status.st_mode) && ::faccessat(opened, entry->d_name, R_OK, 0) == 0;
        if (is_readable_file && !visit(path, status)) return false;
    }
    return true;
}

}  // namespace

void walk(const Project& project, const OpenEntry& start, const Visit& visit) {
    walk_folder(start.file.get(), ".", "", visit,
                [&](const std::string& path) { return project.is_denied(start.path / path); });
}

std::vector<File> collect_files(const Project& project, const OpenEntry& start, std::size_t max_files) {
    std::vector<File> files;
    walk(project, start, [&](const std::string& path, const struct stat& status) {
        if (status.st_nlink == 1)
            files.push_back({path, static_cast<std::uint64_t>(status.st_size), status.st_mtim.tv_sec});
        return files.size() < max_files;
    });
    return files;
}

OpenEntry TreeReader::open(const std::string& path) {
    const std::size_t name = path.rfind('/') + 1;
    if (!folder_ || path.compare(0, name, parent_) != 0) {
        parent_ = path.substr(0, name);
        folder_ = base::open_folder(top_, parent_);
        if (!folder_) throw Failure{"Source path is unavailable"};
    }
    return open_entry(folder_.get(), path.c_str() + name);
}

}  // namespace source

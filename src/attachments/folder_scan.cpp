#include "attachments/folder_scan.h"

#include <algorithm>
#include <sys/stat.h>

#include "base/failure.h"

namespace attachments {

namespace fs = std::filesystem;

namespace {

constexpr std::size_t max_files = 5000;
constexpr std::uint64_t max_bytes = 1 << 30;

bool is_skipped_folder(std::string_view name) {
    constexpr std::string_view names[] = {".git",  "dist",   "venv",   "build",       ".venv",
                                          ".next", "target", ".cache", "__pycache__", "node_modules"};
    return std::ranges::count(names, name) > 0;
}

void add_file(FolderScan& scan, const fs::path& path, const struct stat& status) {
    const auto bytes = static_cast<std::uint64_t>(status.st_size);
    if (!S_ISREG(status.st_mode) || bytes > max_file_bytes) {
        ++scan.skipped;
        return;
    }
    scan.files.push_back(path);
    scan.bytes += bytes;
    if (scan.files.size() > max_files)
        throw Failure{"A folder can have at most 5000 files; attach a smaller folder or a ZIP"};
    if (scan.bytes > max_bytes)
        throw Failure{"A folder can hold at most 1 GB; attach a smaller folder or a ZIP"};
}

}  // namespace

FolderScan scan_folder(const fs::path& folder) {
    FolderScan scan;
    std::vector<fs::path> pending{""};
    while (!pending.empty()) {
        const fs::path inner = std::move(pending.back());
        pending.pop_back();
        std::error_code error;
        for (fs::directory_iterator next{folder / inner, error}, end; !error && next != end;
             next.increment(error)) {
            const fs::path name = next->path().filename();
            struct stat status {};
            if (::lstat(next->path().c_str(), &status) != 0) continue;
            if (!S_ISDIR(status.st_mode))
                add_file(scan, inner / name, status);
            else if (is_skipped_folder(name.native()))
                ++scan.skipped;
            else
                pending.push_back(inner / name);
        }
        if (error) throw Failure{"Cannot read the folder"};
    }
    return scan;
}

void list_files(const fs::path& folder, const fs::path& start, std::vector<ListedFile>& files,
                std::size_t max_count) {
    if (files.size() >= max_count) return;
    const fs::path path = folder / start;
    struct stat status {};
    if (::lstat(path.c_str(), &status) != 0) return;
    if (S_ISREG(status.st_mode)) {
        files.push_back({start, static_cast<std::uint64_t>(status.st_size), status.st_mtim.tv_sec});
        return;
    }
    if (!S_ISDIR(status.st_mode)) return;
    std::error_code error;
    for (fs::directory_iterator next{path, error}, end; !error && next != end && files.size() < max_count;
         next.increment(error)) {
        const fs::path name = next->path().filename();
        if (!is_unlisted(name.native())) list_files(folder, start / name, files, max_count);
    }
}

bool is_unlisted(std::string_view name) {
    constexpr std::string_view names[] = {"dist",           "venv",           "build",       ".next",
                                          ".venv",          "target",         "__pycache__", "node_modules",
                                          ".tavrel-source", ".tavrel-protect"};
    return std::ranges::count(names, name) > 0;
}

}  // namespace attachments

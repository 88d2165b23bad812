#pragma once

#include <cstdint>
#include <filesystem>
#include <string_view>
#include <vector>

namespace attachments {

inline constexpr std::uint64_t max_file_bytes = 200 << 20;

// The files that are copied when the user attaches a folder.
struct FolderScan {
    std::vector<std::filesystem::path> files;  // relative to the folder
    std::uint64_t bytes = 0;
    std::uint64_t skipped = 0;  // links, special and too large files, folders of caches, packages and builds
};

// Fails when the folder is too big to be attached or a part of it cannot be read.
FolderScan scan_folder(const std::filesystem::path& folder);

struct ListedFile {
    std::filesystem::path path;  // relative to the folder
    std::uint64_t bytes = 0;
    std::int64_t modified_at = 0;  // seconds since 1970
};

// Adds the file `start`, or all files below that folder, until the list has `max_count` entries. Doesn't
// follow symlinks, and skips entries that can't be read or are is_unlisted().
void list_files(const std::filesystem::path& folder, const std::filesystem::path& start,
                std::vector<ListedFile>& files, std::size_t max_count);

// Whether listings omit files and folders with this name: packages, builds and the app's own files.
bool is_unlisted(std::string_view name);

}  // namespace attachments

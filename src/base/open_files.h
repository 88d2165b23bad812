#pragma once

#include <filesystem>
#include <string>

#include "base/files.h"

// These functions use open descriptors, so that the file that was checked is also the one that is used, even
// if its path is replaced meanwhile.
namespace base {

// Reads at most `max_bytes` from the current position.
std::string read_open_file(int file, std::size_t max_bytes);

// Creates a file without a name on the file system of `folder`. No one else can open it, and it is deleted
// with its descriptor.
Descriptor create_unnamed_file(const std::filesystem::path& folder);

// Like create_unnamed_file(), but with a copy of an open file's content. Fails if that has more than
// `max_bytes`.
Descriptor copy_to_unnamed_file(int file, const std::filesystem::path& folder, std::uint64_t max_bytes);

// Opens a folder below an open one without following symlinks. `create` creates missing folders. On failure,
// the descriptor is empty and errno tells the cause.
Descriptor open_folder(int top, const std::filesystem::path& inner, bool create = false);

// Starts writing the file's data to the disk without waiting for it. If many megabytes were left to a single
// sync at the end, every other sync at that time would have to wait for them.
void start_writeback(int file);

}  // namespace base

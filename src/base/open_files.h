#pragma once

#include <filesystem>
#include <string>

#include "base/files.h"

// These functions use open descriptors, so that the file that was checked is also the one that is used, even
// if its path is replaced meanwhile.
namespace base {

// Reads at most `most` bytes from the current position.
std::string read_open_file(int file, std::size_t most);

// Creates a file without a name on the file system of `folder`. No one else can open it, and it is deleted
// with its descriptor.
Descriptor file_without_name(const std::filesystem::path& folder);

// Like file_without_name(), but with a copy of an open file's content. Fails if that has more than `most`
// bytes.
Descriptor copy_without_name(int file, const std::filesystem::path& folder, std::uint64_t most);

// Opens a folder below an open one without following symlinks. `make` creates missing folders. On failure,
// the descriptor is empty and errno tells the cause.
Descriptor open_folder(int top, const std::filesystem::path& inner, bool make = false);

// Starts writing the file's data to the disk without waiting for it. If many megabytes were left to a single
// sync at the end, every other sync at that time would have to wait for them.
void start_writing(int file);

}  // namespace base

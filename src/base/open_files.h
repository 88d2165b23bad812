#pragma once

#include <filesystem>
#include <string>

#include "base/files.h"

// Work with what is open already: what was checked is what is used, whatever is put in its place meanwhile.
namespace base {

// The file's bytes from where it stands, no more than `most`.
std::string read_open_file(int file, std::size_t most);

// A new file on the disk of `folder` that nobody else can reach: it has no name and goes with its descriptor.
Descriptor file_without_name(const std::filesystem::path& folder);

// The same with all that an open file holds. Fails when there is more than `most`.
Descriptor copy_without_name(int file, const std::filesystem::path& folder, std::uint64_t most);

// Opens a folder below an open one without following any link on the way. With `make`, folders that are
// missing are made. Without a descriptor, errno tells why.
Descriptor open_folder(int top, const std::filesystem::path& inner, bool make = false);

// Sends what was written so far on its way to the disk and does not wait for it. When many megabytes are left
// to one sync at the end, everybody else who syncs a little meanwhile waits with it.
void start_writing(int file);

}  // namespace base

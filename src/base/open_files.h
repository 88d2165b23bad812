#pragma once

#include <filesystem>
#include <string>

#include "base/files.h"

// Work with what is open already: what was checked is what is used, whatever is put in its place meanwhile.
namespace base {

// The file's bytes from where it stands, no more than `most`.
std::string read_open_file(int file, std::size_t most);

// Opens a folder below an open one without following any link on the way. With `make`, folders that are
// missing are made. Without a descriptor, errno tells why.
Descriptor open_folder(int top, const std::filesystem::path& inner, bool make = false);

}  // namespace base

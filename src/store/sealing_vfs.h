#pragma once

#include <string_view>

namespace store {

// Returns the name of the SQLite VFS to use. It treats database files as usual but encrypts temporary ones,
// such as the word index and rows being sorted, and gives them no name. They contain words of the user's
// texts, too many for memory, and must not be on the disk in clear.
const char* sealing_vfs();

// Suffix of databases that are sealed for the user when they are created. They never change afterwards: each
// connection keeps its later writes in a temporary file of its own.
inline constexpr std::string_view sealed_extension = ".sealed";

}  // namespace store

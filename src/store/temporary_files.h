#pragma once

#include <string_view>

namespace store {

// How SQLite reaches its files here: the database's own as ever, what it keeps aside (the word index, rows
// that are being sorted) in files without a name whose contents nobody else can read. The words of a person's
// texts grow past what memory should hold, and must not lie on the disk in clear.
const char* sealed_temporary_files();

// A database whose name ends so is sealed for the user while it is made. Whoever opens it later finds it as
// it was then, and what they write to it is kept aside like everything else, for them alone.
inline constexpr std::string_view sealed_ending = ".sealed";

}  // namespace store

#pragma once

namespace store {

// How SQLite reaches its files here: the database's own as ever, what it keeps aside (the word index, rows
// that are being sorted) in files without a name whose contents nobody else can read. The words of a person's
// texts grow past what memory should hold, and must not lie on the disk in clear.
const char* sealed_temporary_files();

}  // namespace store

#pragma once

#include <filesystem>

namespace health {

// Whether the write-ahead log of this database has lost committed transactions. SQLite reads it up to the
// first damaged page and silently ignores the rest. Call before anybody opens the database.
bool is_log_damaged(const std::filesystem::path& file);

}  // namespace health

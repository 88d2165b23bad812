#pragma once

#include <filesystem>

namespace health {

// Whether the log of this database has lost transactions that had been committed: SQLite reads it up to the
// first page that is not whole, without a word about what came behind. To be asked before anybody opens the
// database.
bool has_log_lost_its_end(const std::filesystem::path& file);

}  // namespace health

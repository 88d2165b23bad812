#pragma once

#include <filesystem>

#include "store/records.h"

namespace health {

// Fails if a record that adapt_copy() reads can't be opened.
void check_adapted_tables(store::Connection& db);

// Adapts a copy that is about to replace the workspace `current`: work in progress becomes interrupted, and
// connections need a check. Published posts, and settings that must never come from a backup, are taken from
// `current`, which is null if the workspace can't be opened. Nobody else may have the copy open.
void adapt_copy(const std::filesystem::path& copy, store::Connection* current);

// Returns a record from a backup as it should be stored when it alone replaces a damaged one.
Json adapt_restored_record(store::Table table, Json record);

}  // namespace health

#pragma once

#include <filesystem>

#include "store/records.h"

namespace health {

// Fails where records that this would read don't open.
void check_settled_tables(store::Connection& db);

// The same for a copy that nobody else has open yet, and is about to take the place of the workspace `today`;
// null where that can't be opened.
void settle_copy(const std::filesystem::path& copy, store::Connection* today);

// What a record of a copy says from now on when it alone takes the place of one that is broken.
Json settled_alone(store::Table table, Json record);

}  // namespace health

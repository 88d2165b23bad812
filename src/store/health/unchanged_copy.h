#pragma once

#include "store/connection.h"

// Users restore one backup after another until they find the right one. Each restore keeps a copy of the
// current state, even if that is only the backup restored before. These functions recognize such copies.
namespace health {

// Stores a digest of its contents in a copy that is about to be restored.
void save_contents_digest(store::Connection& db);

// Whether the user's data in a workspace is unchanged since such a copy was restored.
bool is_unchanged_copy(store::Connection& db);

}  // namespace health

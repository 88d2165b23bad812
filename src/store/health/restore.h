#pragma once

#include "store/health/backup_preview.h"
#include "store/local_state.h"
#include "store/workspace.h"

namespace health {

// Replaces the workspace by a previewed backup in one transaction. The caller holds the workspace lock, and
// no other work is active. The current state is kept as a safety copy. `token` is that of the preview.
//
// Returns {restored, filename, safetyBackup, at, connectionsNeedCheck, preferencesRestored,
// preferencesFailed}.
Json restore_backup(store::Connection& db, store::LocalState* state, PreviewCache& previews,
                    const std::string& filename, std::string_view token);

}  // namespace health

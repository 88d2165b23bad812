#pragma once

#include "store/health/backup_preview.h"
#include "store/state.h"
#include "store/workspace.h"

namespace health {

// Puts a copy that was looked into in the place of the workspace, in one step, while the caller holds its
// lock and nothing else is active. The present state is kept as a copy of its own. `token` is that of the
// preview.
//
// Gives {restored, filename, safetyBackup, at, connectionsNeedCheck, preferencesRestored, preferencesFailed}.
Json restore_backup(store::Connection& db, store::LocalState* state, Previews& previews,
                    const std::string& filename, std::string_view token);

}  // namespace health

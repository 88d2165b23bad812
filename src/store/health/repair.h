#pragma once

#include "store/health/database_files.h"
#include "store/health/rebuild.h"

namespace health {

// Rebuilds a damaged workspace into a copy beside it, which the next start puts in its place. Gives the
// report of rebuild(). The workspace may be open meanwhile: what is written to it then makes the copy
// useless, and another one is made, a few times.
Json repair_workspace(const std::filesystem::path& profile, Unreadable unreadable, Use use = Use::closed);

// The same for a copy that cannot be restored: a new one beside it has all that can be read. Gives the report
// with its `filename`.
Json mend_backup(const std::filesystem::path& profile, const std::string& filename);

}  // namespace health

#pragma once

#include <optional>
#include <string>
#include <vector>

#include "restore_points/file_replacement.h"
#include "restore_points/restore_points.h"
#include "restore_points/staging.h"

// Operations that restore points and work copies share. The caller holds the store.
namespace restore_points {

inline constexpr const char* before_restoring = "Before restoring a Tavrel work folder";
inline constexpr const char* before_applying = "Before applying a Tavrel work copy";

void verify(const Store& store, const std::string& id);

// Creates a restore point from the staged content of the folder and returns its id.
std::string save_restore_point(const Store& store, const Coverage& coverage, const std::string& message);

// Returns the files to write and to remove, so that the folder matches the restore point again.
FileReplacement plan_restore(const Store& store, const std::string& id,
                             const std::vector<Difference>& differences);

// Call before the replacement changes anything. Creates a restore point of the staged folder, prepares the
// new files and passes the id to `save`. Returns the id, or nullopt if one of the files was changed
// meanwhile: that change would be lost, so the folder has to be staged and compared again. The last try
// ignores such changes, since a log file may change all the time.
std::optional<std::string> create_safety_point(const Store& store, FileReplacement& replacement,
                                               const Coverage& coverage, const std::string& message,
                                               const SaveSafetyPoint& save, bool is_last_try);

inline constexpr int max_tries = 3;

Changes describe_changes(const Store& store, const Tree& tree, const std::string& id,
                         const std::vector<Difference>& differences, bool is_complete);

}  // namespace restore_points

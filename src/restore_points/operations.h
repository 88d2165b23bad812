#pragma once

#include <optional>
#include <string>
#include <vector>

#include "restore_points/placement.h"
#include "restore_points/restore_points.h"
#include "restore_points/staging.h"

// What restore points and work copies have in common, on a store that is already held.
namespace restore_points {

inline constexpr const char* before_restoring = "Before restoring a Tavrel work folder";
inline constexpr const char* before_applying = "Before applying a Tavrel work copy";

void verify(const Store& store, const std::string& id);

// Makes the staged content of the folder a restore point.
std::string record(const Store& store, const Coverage& coverage, const std::string& message);

// What the folder has to get and lose where it differs from the restore point.
Placement plan_return(const Store& store, const std::string& id, const std::vector<Difference>& differences);

// Before the placement changes anything: makes the staged folder a restore point, whose id `keep` gets, and
// the new files ready. Nothing when somebody has changed one of the files meanwhile, which would be lost: the
// folder has to be staged and judged again. The last try accepts that, for a log file may never rest.
std::optional<std::string> secure(const Store& store, Placement& placement, const Coverage& coverage,
                                  const std::string& message, const KeepSafetyPoint& keep, bool is_last_try);

inline constexpr int most_tries = 3;

Changes describe(const Store& store, const Tree& tree, const std::string& id,
                 const std::vector<Difference>& differences, bool is_complete);

}  // namespace restore_points

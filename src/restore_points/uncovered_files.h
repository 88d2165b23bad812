#pragma once

#include <filesystem>
#include <vector>

#include "restore_points/coverage.h"
#include "restore_points/restore_points.h"

// Undo can't bring back what a restore point leaves out, so the user is told if it was deleted or changed.
namespace restore_points {

// Returns the current state of everything that the restore point doesn't contain.
std::vector<UncoveredFile> record_uncovered_files(const std::filesystem::path& folder,
                                                  const Coverage& coverage);

// Returns what was deleted since, and which databases, keys and large files were changed.
std::vector<Change> find_lost_files(const std::filesystem::path& folder,
                                    const std::vector<UncoveredFile>& recorded);

}  // namespace restore_points

#pragma once

#include <filesystem>
#include <vector>

#include "restore_points/coverage.h"
#include "restore_points/restore_points.h"

// No undo brings back what a restore point leaves out, so the person is told when something becomes of it.
namespace restore_points {

// How everything is now that the restore point does not hold.
std::vector<Unheld> note_unheld(const std::filesystem::path& folder, const Coverage& coverage);

// What has been deleted since, and which databases, keys and large files were changed.
std::vector<Change> find_lost(const std::filesystem::path& folder, const std::vector<Unheld>& noted);

}  // namespace restore_points

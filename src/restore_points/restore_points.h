#pragma once

#include <filesystem>
#include <functional>
#include <stop_token>
#include <string>
#include <vector>

#include "base/json.h"

// A restore point is the content of a folder before an agent works in it, kept in a private git store below
// the profile folder. It serves to list the run's changes and to restore files byte for byte. Every call
// blocks until git is done, or fails at a stop request. Calls for the same folder run one after the other.
namespace restore_points {

struct Change {
    std::string status;  // "A" added since the restore point, "D" deleted, "M" modified, "T" type changed
    std::string path;    // bytes, relative to the folder
};

struct Changes {
    std::vector<Change> files;
    std::string diff;               // at most 200 KiB, marked where it was cut
    std::vector<Change> lost = {};  // deleted or changed files that no restore point contains
};

// Returns the id of the restore point.
std::string create_restore_point(const std::filesystem::path& profile, const std::filesystem::path& folder,
                                 const std::string& message, std::stop_token stop = {});

// Returns which files the restore point doesn't contain.
Json summarize_restore_point_coverage(const std::filesystem::path& profile,
                                      const std::filesystem::path& folder, const std::string& id);

Changes list_restore_point_changes(const std::filesystem::path& profile, const std::filesystem::path& folder,
                                   const std::string& id, std::stop_token stop = {});

struct RestoreResult {
    std::size_t files = 0;
    std::string safety_point;  // restore point of the folder just before
    std::vector<std::string> paths = {};
};

using SaveSafetyPoint = std::function<void(const std::string& id)>;

// Restores the folder to the restore point. First creates a restore point of its current state and passes
// that id to `save`, which can throw to prevent any change.
RestoreResult restore_folder_to_restore_point(const std::filesystem::path& profile,
                                              const std::filesystem::path& folder, const std::string& id,
                                              const SaveSafetyPoint& save = {});

}  // namespace restore_points

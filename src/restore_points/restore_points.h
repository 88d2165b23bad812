#pragma once

#include <filesystem>
#include <functional>
#include <stop_token>
#include <string>
#include <vector>

#include "base/json.h"

// Before an agent works in a folder, the folder gets a restore point: its content, kept in a private git
// store under the profile folder. From it the run's changes are listed, and any of it is put back byte for
// byte. Every call blocks until git is done, or fails at a stop; calls for one folder take turns.
namespace restore_points {

struct Change {
    std::string status;  // "A" added since the restore point, "D" deleted, "M" modified, "T" file or link
    std::string path;    // bytes, relative to the folder
};

struct Changes {
    std::vector<Change> files;
    std::string diff;               // at most 200 KiB, marked where it was cut
    std::vector<Change> lost = {};  // what no restore point holds and nothing brings back
};

// Returns the id of the restore point.
std::string create_restore_point(const std::filesystem::path& profile, const std::filesystem::path& folder,
                                 const std::string& message, std::stop_token stop = {});

// Tells which files the restore point does not hold.
Json summarize_restore_point_coverage(const std::filesystem::path& profile,
                                      const std::filesystem::path& folder, const std::string& id);

Changes list_restore_point_changes(const std::filesystem::path& profile, const std::filesystem::path& folder,
                                   const std::string& id, std::stop_token stop = {});

struct Restored {
    std::size_t files = 0;
    std::string safety_point;  // the folder as it was just before
    std::vector<std::string> paths = {};
};

using KeepSafetyPoint = std::function<void(const std::string& id)>;

// Puts the folder back as it was. Its present state becomes a restore point first; `keep` gets its id before
// any file changes, and stops everything by failing.
Restored restore_folder_to_restore_point(const std::filesystem::path& profile,
                                         const std::filesystem::path& folder, const std::string& id,
                                         const KeepSafetyPoint& keep = {});

}  // namespace restore_points

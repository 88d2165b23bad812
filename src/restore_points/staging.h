#pragma once

#include <string>
#include <vector>

#include "restore_points/coverage.h"
#include "restore_points/git.h"

namespace restore_points {

// Updates the index to the folder's current content.
Coverage stage(const Store& store, const Tree& tree);

struct Difference {
    char status;  // A: not in the restore point, D: only there, M: changed, T: a file became a link or back
    std::string path;
    std::string mode;  // mode and object are those of the staged tree
    std::string object;
    std::string before;  // object in the restore point
    bool is_same_change(const Difference& other) const {
        return path == other.path && mode == other.mode && object == other.object;
    }
};

// Returns the differences between a staged tree and a restore point. Files that the restore point contains
// are staged and compared even if they have become ignored, or too big for an ignored file, so that nothing
// is ever overwritten that the store doesn't contain. The same goes for the files in `extra_paths`, whatever
// the rules say about them.
std::vector<Difference> compare(const Store& store, const Tree& tree, const std::string& id,
                                Coverage& coverage, std::vector<std::string> extra_paths = {});

// Removes the differences in these files and folders, about which a restore point says nothing.
std::vector<Difference> remove_differences(std::vector<Difference> differences,
                                           const std::vector<std::string>& excluded_paths);
std::vector<std::string> omitted_paths(const Coverage& coverage);
std::vector<std::string> uncovered_paths(const Coverage& coverage);  // also what the rules exclude

}  // namespace restore_points

#pragma once

#include <string>
#include <vector>

#include "restore_points/coverage.h"
#include "restore_points/git.h"

namespace restore_points {

// Brings the index to what the folder holds now.
Coverage stage(const Store& store, const Tree& tree);

struct Difference {
    char status;  // A: not in the restore point, D: only there, M: changed, T: a file became a link or back
    std::string path;
    std::string mode;  // what the tree has now
    std::string object;
    std::string before;  // the object that the restore point has
    bool is_same_change(const Difference& other) const {
        return path == other.path && mode == other.mode && object == other.object;
    }
};

// How a staged tree differs from a restore point. A file that the restore point holds is compared also when
// it has become ignored since, or too big for an ignored one: it is staged for that, so that nothing is ever
// overwritten that the store does not hold. So are the files named in `also`, whatever the rules say of them.
std::vector<Difference> compare(const Store& store, const Tree& tree, const std::string& id,
                                Coverage& coverage, std::vector<std::string> also = {});

// Paths and whole folders that a restore point says nothing about.
std::vector<Difference> without(std::vector<Difference> differences,
                                const std::vector<std::string>& left_out);
std::vector<std::string> omitted_paths(const Coverage& coverage);
std::vector<std::string> left_out_paths(const Coverage& coverage);  // those, and what the rules exclude

}  // namespace restore_points

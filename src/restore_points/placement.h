#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <unordered_set>
#include <vector>

#include "base/files.h"
#include "restore_points/git.h"

namespace restore_points {

// Changes the files of a folder to what an index holds. New content is first written aside on the same disk,
// so that a full disk changes nothing, and every file is replaced in one step. Never writes through a link.
class Placement {
  public:
    Placement(const Store& store, std::vector<std::string> removals, std::vector<std::string> writes,
              std::filesystem::path index);
    ~Placement();
    Placement(const Placement&) = delete;

    struct Obstacle {
        std::string path;  // what could not be placed
        bool is_link;      // a link among its parent folders; else something that is not to be removed
    };
    std::optional<Obstacle> find_obstacle() const;

    void fetch();

    // Whether somebody has changed one of these files since the folder was staged: the store does not hold
    // what would be replaced.
    bool is_outdated() const;

    void remove();
    void write();

  private:
    std::optional<Obstacle> obstacle_above(const std::string& path) const;
    bool holds_others(const std::filesystem::path& folder) const;
    void write_file(const std::string& path);

    const Store& store_;
    std::vector<std::string> removals_;
    std::vector<std::string> writes_;
    std::unordered_set<std::string> removed_;
    std::unordered_set<std::string> missing_;  // of what is written
    std::filesystem::path index_;
    std::filesystem::path aside_;
};

// What an interrupted placement left in the folder, and in the one that the store of restore points names.
void remove_left_aside(const std::filesystem::path& folder);
void remove_left_aside_of(const std::filesystem::path& store);

// With their parents, where nothing else stands in their place.
void make_empty_folders(const std::filesystem::path& top, const std::vector<std::string>& paths);

// Lets nobody but their owner read these files and folders.
void keep_for_owner(const std::filesystem::path& top, const std::vector<std::string>& paths);

}  // namespace restore_points

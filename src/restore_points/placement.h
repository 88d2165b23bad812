#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <unordered_set>
#include <vector>

#include "base/files.h"
#include "restore_points/git.h"

namespace restore_points {

// Replaces files of a folder with the content of an index. New content is first written to a separate folder
// on the same disk, so that a full disk changes nothing, and each file is replaced atomically. Never writes
// through a symlink.
class Placement {
  public:
    Placement(const Store& store, std::vector<std::string> removals, std::vector<std::string> writes,
              std::filesystem::path index);
    ~Placement();
    Placement(const Placement&) = delete;

    struct Obstacle {
        std::string path;  // file that can't be placed
        // Whether a parent folder is a symlink. Otherwise, something that must not be removed is in the way.
        bool is_link;
    };
    std::optional<Obstacle> find_obstacle() const;

    void fetch();

    // Whether one of these files has changed since the folder was staged. The store then doesn't contain what
    // would be replaced.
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
    std::unordered_set<std::string> missing_;  // files to write that don't exist yet
    std::filesystem::path index_;
    std::filesystem::path aside_;
};

// Remove the temporary files of an interrupted placement, from this folder or from the one that is noted in
// the store.
void remove_left_aside(const std::filesystem::path& folder);
void remove_left_aside_of(const std::filesystem::path& store);

// Creates these folders with their parents, unless something else is in their place.
void make_empty_folders(const std::filesystem::path& top, const std::vector<std::string>& paths);

// Removes all permissions of these files and folders except their owner's.
void keep_for_owner(const std::filesystem::path& top, const std::vector<std::string>& paths);

}  // namespace restore_points

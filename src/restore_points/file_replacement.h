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
class FileReplacement {
  public:
    FileReplacement(const Store& store, std::vector<std::string> removals, std::vector<std::string> writes,
                    std::filesystem::path index);
    ~FileReplacement();
    FileReplacement(const FileReplacement&) = delete;

    struct Blocker {
        std::string path;  // file that can't be written
        // Whether a parent folder is a symlink. Otherwise, something that must not be removed is in the way.
        bool is_link;
    };
    std::optional<Blocker> find_blocker() const;

    void extract_new_files();

    // Whether one of these files has changed since the folder was staged. The store then doesn't contain what
    // would be replaced.
    bool is_outdated() const;

    void remove();
    void write();

  private:
    std::optional<Blocker> find_blocker_above(const std::string& path) const;
    bool contains_other_files(const std::filesystem::path& folder) const;
    void write_file(const std::string& path);

    const Store& store_;
    std::vector<std::string> removals_;
    std::vector<std::string> writes_;
    std::unordered_set<std::string> removed_;
    std::unordered_set<std::string> missing_;  // files to write that don't exist yet
    std::filesystem::path index_;
    std::filesystem::path temporary_folder_;
};

// Remove the temporary files of an interrupted replacement, from this folder or from the one that is recorded
// in the store.
void remove_temporary_files(const std::filesystem::path& folder);
void remove_temporary_files_of_store(const std::filesystem::path& store);

// Creates these folders with their parents, unless something else is in their place.
void make_empty_folders(const std::filesystem::path& top, const std::vector<std::string>& paths);

// Removes all permissions of these files and folders except their owner's.
void restrict_to_owner(const std::filesystem::path& top, const std::vector<std::string>& paths);

}  // namespace restore_points

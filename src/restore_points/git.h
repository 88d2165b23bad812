#pragma once

#include <filesystem>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "platform/child.h"
#include "platform/file_lock.h"

namespace restore_points {

inline constexpr std::size_t max_diff_bytes = 204'800;
inline constexpr std::string_view truncation_marker = "\n… diff truncated …\n";

// Returns the git store with the restore points of a folder. Folders whose names differ only in letter case
// share one.
std::filesystem::path restore_point_store_path(const std::filesystem::path& profile,
                                               const std::filesystem::path& folder);

// A folder as git sees it: its files and its index. If `index` is empty, the store's own one is used.
struct Tree {
    std::filesystem::path files;
    std::filesystem::path index;
};

using Arguments = std::vector<std::string>;

// The private git store of one project folder, locked while this object exists. The folder's own repository
// is never touched.
class Store {
  public:
    // Waits for other users of the store. A stop request ends the wait and any running git command.
    Store(const std::filesystem::path& profile, const std::filesystem::path& folder,
          std::stop_token stop = {});

    const std::filesystem::path& path() const { return path_; }
    const std::filesystem::path& folder() const { return folder_; }
    Tree own_tree() const { return {folder_, {}}; }
    std::filesystem::path index_of(const Tree& tree) const;

    bool exists() const;
    void prepare();  // creates the store if necessary and updates its settings

    // Returns git's output. Fails with the first line of its error output.
    std::string git(const Tree& tree, const Arguments& arguments, std::string_view input = {}) const;
    platform::Outcome try_git(const Tree& tree, const Arguments& arguments, std::string_view input = {},
                              std::size_t max_output = std::string::npos) const;

    // Waits until the store is on the disk. Creating a restore point doesn't wait for that; maintenance syncs
    // it soon afterwards. But before the app replaces files, their old content must be on the disk.
    void sync() const;

  private:
    std::filesystem::path folder_;
    std::filesystem::path path_;
    std::optional<platform::FileLock> lock_;
    std::stop_token stop_;
};

// Returns the app's environment without variables that would make git use another repository or other
// settings.
platform::Environment git_environment();

// Returns a git command for the store that doesn't depend on the user's git settings.
platform::Program git_program(const std::filesystem::path& store, const Tree& tree,
                              const Arguments& arguments);
[[noreturn]] void fail_with(const platform::Outcome& outcome);

}  // namespace restore_points

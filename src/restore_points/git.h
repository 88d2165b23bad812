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

inline constexpr std::size_t most_diff_bytes = 204'800;
inline constexpr std::string_view truncation_marker = "\n… diff truncated …\n";

// Where the restore points of a folder live; folders whose names differ only in letter case share a store.
std::filesystem::path restore_point_store_path(const std::filesystem::path& profile,
                                               const std::filesystem::path& folder);

// A folder as git sees it: its files, and the index that remembers them. No index: the store's own.
struct Tree {
    std::filesystem::path files;
    std::filesystem::path index;
};

using Arguments = std::vector<std::string>;

// The private git store of one project folder, ours alone while this object lives. The folder's own
// repository is never touched.
class Store {
  public:
    // Waits for others. A stop ends that, and git with what was asked of it.
    Store(const std::filesystem::path& profile, const std::filesystem::path& folder,
          std::stop_token stop = {});

    const std::filesystem::path& place() const { return place_; }
    const std::filesystem::path& folder() const { return folder_; }
    Tree own_tree() const { return {folder_, {}}; }
    std::filesystem::path index_of(const Tree& tree) const;

    bool exists() const;
    void prepare();  // makes the store where there is none yet, and renews its rules

    // Git's output; fails with the first line of what git complains about.
    std::string git(const Tree& tree, const Arguments& arguments, std::string_view input = {}) const;
    platform::Outcome try_git(const Tree& tree, const Arguments& arguments, std::string_view input = {},
                              std::size_t most_output = std::string::npos) const;

    // Making a restore point does not wait for the disk, which maintenance does right after. But before we
    // replace files ourselves, what they held must have reached it.
    void sync() const;

  private:
    std::filesystem::path folder_;
    std::filesystem::path place_;
    std::optional<platform::FileLock> lock_;
    std::stop_token stop_;
};

// The app's own, without what would tell git another repository or other settings.
platform::Environment git_environment();

// Every call for one store has the same form, whatever the user's own git is set to.
platform::Program git_program(const std::filesystem::path& store, const Tree& tree,
                              const Arguments& arguments);
void sync_disk_of(const std::filesystem::path& store);
[[noreturn]] void fail_with(const platform::Outcome& outcome);

}  // namespace restore_points

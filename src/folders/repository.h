#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace folders {

// Location of a git repository on the disk.
struct Repository {
    std::filesystem::path work_tree;          // top folder of the work tree
    std::filesystem::path git_folder;         // folder with this work tree's HEAD and index
    std::filesystem::path common_git_folder;  // folder with objects, references and settings
};

// Returns the repository that git would find from the folder upwards. `with_bare`: includes a folder that has
// the structure of a `.git` itself, which git accepts, too.
std::optional<Repository> find_repository(const std::filesystem::path& folder, bool with_bare = false);

// Returns the repository whose `.git` is directly in the folder.
std::optional<Repository> repository_of(const std::filesystem::path& folder);

// Runs git on a repository without reading its settings, which can name programs for git to start. Uses a
// temporary repository with links to the data of the original and copies of harmless settings. Changes
// neither.
class RepositoryView {
  public:
    // Creates the temporary repository in the profile's folder. It is deleted with this object.
    RepositoryView(const Repository& repository, const std::filesystem::path& profile);
    ~RepositoryView();
    RepositoryView(const RepositoryView&) = delete;

    // Returns git's output without white space at the end, nullopt if git fails.
    std::optional<std::string> run_git(const std::vector<std::string>& arguments) const;

  private:
    void link(const std::filesystem::path& target) const;

    const std::filesystem::path files_;
    const std::filesystem::path objects_;
    const std::filesystem::path folder_;
};

}  // namespace folders

#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace folders {

// A repository as it lies on the disk.
struct Repository {
    std::filesystem::path files;   // the top of its working files
    std::filesystem::path own;     // its HEAD and index; another working tree has others
    std::filesystem::path common;  // its objects, references and settings
};

// The one that git finds from that folder on upwards. `with_bare`: also a folder that is itself made like a
// `.git`, which git takes for one.
std::optional<Repository> find_repository(const std::filesystem::path& folder, bool with_bare = false);

// The one whose `.git` lies right there.
std::optional<Repository> repository_of(const std::filesystem::path& folder);

// Asks git about a repository without letting it read the settings there, which can name programs for git to
// start: a repository of ours stands in, made of links to what the other holds. Changes neither.
class RepositoryView {
  public:
    // Lies in the profile's folder while this object lives.
    RepositoryView(const Repository& repository, const std::filesystem::path& profile);
    ~RepositoryView();
    RepositoryView(const RepositoryView&) = delete;

    // As git wrote it, without white space at the end; nothing when git has no answer.
    std::optional<std::string> ask(const std::vector<std::string>& arguments) const;

  private:
    void link(const std::filesystem::path& target) const;

    const std::filesystem::path files_;
    const std::filesystem::path objects_;
    const std::filesystem::path folder_;
};

}  // namespace folders

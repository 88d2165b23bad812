#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "platform/confined.h"

namespace programs {

// Files in a work folder that other programs run by themselves: hooks of git, settings of editors and agents.
// A confined program finds private copies in their place, so nothing that it writes there ever lies in the
// folder.
class SelfRunning {
  public:
    // `copies` is an empty folder for this run alone.
    SelfRunning(const std::filesystem::path& root, const std::filesystem::path& copies);

    const std::vector<platform::Cover>& covers() const { return covers_; }

    // After the run: what it changed in its copies, below the root, in the order of the paths.
    std::vector<std::string> changed() const;

    // Takes back what no cover can hold: a link that was replaced, and settings of repositories that are new.
    // What is removed goes to the open folder `aside`. Names it; fails when something could not be taken
    // back.
    std::vector<std::string> put_back(int root, int aside,
                                      const std::vector<std::string>& known_repositories) const;

    // The covers leave empty entries where nothing was. For when no other run uses the folder.
    void remove_empty(int root) const;

  private:
    struct Copy {
        std::string name;
        std::filesystem::path original;
        std::filesystem::path copy;
    };
    struct Link {
        std::string name;
        std::string target;
    };
    void cover_repository();
    void cover(const std::string& name);
    void show_copy(const std::string& name, const std::filesystem::path& original);
    void copy_folder(const std::filesystem::path& original, const std::filesystem::path& copy);

    std::filesystem::path root_;
    std::filesystem::path copies_;
    std::size_t entries_ = 0;  // copied so far
    std::vector<platform::Cover> covers_;
    std::vector<Copy> kept_;
    std::vector<Link> links_;
    std::vector<std::string> missing_;
};

}  // namespace programs

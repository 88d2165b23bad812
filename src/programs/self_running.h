#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "platform/confined.h"
#include "programs/look.h"
#include "programs/traces.h"

namespace programs {

// Gives a confined program private copies of the files that other programs run automatically, so that nothing
// it writes there ever reaches the folder.
class SelfRunning {
  public:
    // `copies` is an empty folder for this run only.
    SelfRunning(const std::filesystem::path& root, const Found& found, const std::filesystem::path& copies);

    const std::vector<platform::Cover>& covers() const { return covers_; }

    // Returns the state that covers can't protect.
    Before before() const { return {missing_, links_, known_}; }

    // Returns what the run has changed in its copies, as sorted paths relative to the root.
    std::vector<std::string> changed() const;

  private:
    struct Copy {
        std::string name;
        std::filesystem::path original;
        std::filesystem::path copy;
    };
    void cover_repository();
    void cover(const std::filesystem::path& name);
    void show_copy(const std::string& name, const std::filesystem::path& original);
    void copy_folder(const std::filesystem::path& original, const std::filesystem::path& copy);

    std::filesystem::path root_;
    std::filesystem::path copies_;
    std::size_t entries_ = 0;  // copied so far
    std::vector<platform::Cover> covers_;
    std::vector<Copy> kept_;
    std::vector<Link> links_;
    std::vector<std::string> missing_;
    std::set<Identity> known_;
};

}  // namespace programs

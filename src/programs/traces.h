#pragma once

#include <filesystem>
#include <set>
#include <string>
#include <vector>

#include "programs/look.h"

namespace programs {

struct Link {
    std::string name;
    std::string target;
};

// What a work folder was like before a program ran in it, as far as nothing can be put in the program's way.
struct Before {
    std::vector<std::string> missing;  // covers need something there; what lies further in comes first
    std::vector<Link> links;
    std::set<Identity> repositories;
};

// Whether what is there is empty and only for covers to lie on. Of the person's own folders none may go.
bool is_stand_in(const std::filesystem::path& path);
bool stands_for_file(const std::filesystem::path& path);  // and not for a folder

// What a program leaves although it may not stay. Noted in the policy folder before the program starts, so
// that it is also put right when whoever started it is gone.
class Traces {
  public:
    Traces(const std::filesystem::path& policy_folder, int root, Before before);
    ~Traces();
    Traces(const Traces&) = delete;

    // Puts links back and switches off what would run by itself; says what that was. Nothing is deleted: it
    // stays in its place under another name, for it may be the person's.
    std::vector<std::string> remove();

  private:
    const std::filesystem::path note_;
    const int root_;
    const Before before_;
    bool was_tried_ = false;
};

// Removes those of programs that were cut off. False when something could not be put right.
bool remove_traces(const std::filesystem::path& policy_folder);

// Once all programs of a policy folder have ended: what was switched off in their work folder. The person has
// to know, for nobody can tell whether they or a program made it.
std::vector<std::string> list_switched_off(const std::filesystem::path& policy_folder);

}  // namespace programs

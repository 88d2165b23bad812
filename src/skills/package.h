#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

// A skill on the user's disk: a folder with a SKILL.md and the texts that it refers to. It is read and never
// run. Agents can't use a package that requires more than that.
namespace skills {

// Fields at the top of a SKILL.md that name and describe the skill. Only plain values are supported;
// everything else is reported in `reasons`.
struct Metadata {
    std::string name;
    Json fields = Json::object();
    std::vector<std::string> reasons;
};
Metadata read_metadata(std::string_view text);

// Whether the path stays inside the folder to which it is appended.
bool is_safe_path(std::string_view path);

// Returns the package of a skill from environments::preview_item() for the user's review: its files, the
// reasons why it can't be used, and a digest of all its contents.
Json review_package(const Json& item);

// Returns the digest of a list of files, which has to be sorted by path in byte order.
std::string digest_of(const Json& files);

}  // namespace skills

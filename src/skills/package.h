#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"

// A skill as a person finds it on the disk: a folder with a SKILL.md and the texts that it points to. It is
// read and never run; whatever asks for more keeps it from agents.
namespace skills {

// The lines at the top of a SKILL.md that name and describe it. Only plain values count; everything else
// becomes a reason.
struct Metadata {
    std::string name;
    Json fields = Json::object();
    std::vector<std::string> reasons;
};
Metadata read_metadata(std::string_view text);

// Whether it stays inside the folder that it is joined to.
bool is_safe_path(std::string_view path);

// The whole package of a skill that environments::preview_item() shows, as the person reads it: its files,
// why it can't be used, and a digest that is tied to every byte of it.
Json review_package(const Json& item);

// The digest of a list of files, in byte order of their paths.
std::string digest_of(const Json& files);

}  // namespace skills

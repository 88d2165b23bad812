#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "store/kept_list.h"

// The person's agents, projects and notes as the phone lists them. Their records hold pictures and long
// texts, so each is opened only when it was written.
namespace phone {

struct ShownAgent {
    std::int64_t row;
    std::string id;
    std::string account;
    std::string persona;  // whose face it wears; empty for another picture
    std::vector<std::string> projects;
    Json card;  // what its own record says
};
struct ShownProject {
    std::int64_t row;
    std::string id;
    Json card;
};
struct ShownNote {
    std::int64_t row;
    std::string project;
    std::string text;
};

std::shared_ptr<const store::KeptList<ShownAgent>> shown_agents(store::Workspace& workspace);
std::shared_ptr<const store::KeptList<ShownProject>> shown_projects(store::Workspace& workspace);
std::shared_ptr<const store::KeptList<ShownNote>> shown_notes(store::Workspace& workspace);

std::string image_link(std::string_view path);

// Seconds since 1970 of a time that may have been written in milliseconds, or as a date.
std::uint64_t seconds_of(const Json& time);

}  // namespace phone

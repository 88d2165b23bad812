#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "store/cached_list.h"

// The user's agents, projects and notes as the phone lists them. Their records contain pictures and long
// texts, so each is read again only after a change.
namespace phone {

struct ShownAgent {
    std::int64_t row;
    std::string id;
    std::string account;
    std::string persona;  // id of its avatar in personas.h; empty for another picture
    std::vector<std::string> projects;
    Json card;  // JSON for the phone, from the agent's record alone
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

std::shared_ptr<const store::CachedList<ShownAgent>> shown_agents(store::Workspace& workspace);
std::shared_ptr<const store::CachedList<ShownProject>> shown_projects(store::Workspace& workspace);
std::shared_ptr<const store::CachedList<ShownNote>> shown_notes(store::Workspace& workspace);

std::string image_link(std::string_view path);

// Returns the seconds since 1970 of a time in seconds or milliseconds, or of a date.
std::uint64_t seconds_of(const Json& time);

}  // namespace phone

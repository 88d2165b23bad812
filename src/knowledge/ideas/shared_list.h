#pragma once

#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "store/connection.h"

// The list of ideas in the user's ZelMail, which other devices and people see too. A settings row contains
// its address and token. None of these functions locks the workspace.
namespace ideas {

inline constexpr const char* link_id = "zelmail-ideas";

bool is_linked(const store::Record& link);

// Fails with a message if the address or the token is invalid.
void check_link(const Json& link);

// Returns at most 100 ideas in the order of the service: {id, title, done, createdAt}.
std::vector<Json> load_shared(const Json& link, const std::stop_token& stop = {});

Json add_shared(const Json& link, const Json& idea);
void set_shared_done(const Json& link, const std::string& id, bool done);

}  // namespace ideas

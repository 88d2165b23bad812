#pragma once

#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "store/connection.h"

// The list of ideas that a person's ZelMail keeps, so that other devices and people see it too. The link to
// it is a settings row with its address and token. Nothing here takes the workspace's lock.
namespace ideas {

inline constexpr const char* link_id = "zelmail-ideas";

bool is_linked(const store::Record& link);

// Fails with the sentence that says what is wrong with the address or the token.
void check_link(const Json& link);

// {id, title, done, createdAt}, at most 100, as the service orders them.
std::vector<Json> load_shared(const Json& link, const std::stop_token& stop = {});

Json add_shared(const Json& link, const Json& idea);
void mark_shared(const Json& link, const std::string& id, bool done);

}  // namespace ideas

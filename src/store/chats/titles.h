#pragma once

#include <optional>
#include <string>

#include "store/connection.h"

namespace store {

// Those that may give a conversation its title, without any that can't be read.
std::vector<Json> first_messages(Connection& db, std::string_view conversation);

// The first line of the first message that the user wrote, past what programs put into their mouth. Messages
// are in order of their position.
std::optional<std::string> title_from_messages(const std::vector<Json>& messages);

}  // namespace store

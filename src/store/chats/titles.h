#pragma once

#include <optional>
#include <string>

#include "store/connection.h"

namespace store {

// Returns the messages that may provide a title, without unreadable ones.
std::vector<Json> first_messages(Connection& db, std::string_view conversation);

// Returns the first line of the first message that the user wrote, skipping texts that programs insert as the
// user. `messages` are in order of their position.
std::optional<std::string> title_from_messages(const std::vector<Json>& messages);

}  // namespace store

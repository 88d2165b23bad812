#pragma once

#include <string_view>

#include "store/connection.h"

namespace teams {

// Returns the last messages of the chat in which the team was started, for its lead. Null if there are none.
Json excerpt_chat(store::Connection& db, std::string_view conversation);

}  // namespace teams

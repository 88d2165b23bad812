#pragma once

#include <string_view>

#include "store/connection.h"

namespace teams {

// What was said last in the chat that a team is started from, for its lead; null when there is nothing.
Json excerpt_chat(store::Connection& db, std::string_view conversation);

}  // namespace teams

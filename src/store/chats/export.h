#pragma once

#include <string_view>

#include "store/connection.h"

namespace store {

// Returns the conversation as a JSON document that an import can read.
Json export_conversation(Connection& db, std::string_view conversation);

}  // namespace store

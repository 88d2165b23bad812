#pragma once

#include <string_view>

#include "store/connection.h"

namespace store {

// The document that a conversation is exported as, and that an import reads again.
Json export_conversation(Connection& db, std::string_view conversation);

}  // namespace store

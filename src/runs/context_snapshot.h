#pragma once

#include <optional>
#include <string>

#include "store/connection.h"

namespace runs {

// Length in characters to which messages are cut for agents.
inline constexpr std::size_t max_message_length = 8000;

// Returns the recent messages of a loaded conversation as an agent receives them, oldest first. Imported
// conversations can have branches: uses the one that ends with the message `branch`, by default the current
// one.
Json context_snapshot(const Json& conversation, const std::optional<std::string>& branch);

// Like context_snapshot(), but includes answers that were stopped or failed. If the chat follows an imported
// one, also adds the end of that as far as the limit permits.
Json conversation_context(store::Connection& db, const Json& conversation,
                          const std::optional<std::string>& branch);

}  // namespace runs

#pragma once

#include <optional>
#include <string>

#include "store/connection.h"

namespace runs {

// In characters. Of a longer message agents get the beginning.
inline constexpr std::size_t longest_message = 8000;

// The recent messages of a loaded conversation as an agent gets them, oldest first. Imported conversations
// can branch: then those that lead to the message `branch`, or to the one where the conversation stands.
Json context_snapshot(const Json& conversation, const std::optional<std::string>& branch);

// The same with what had come of answers that were stopped or failed, and for a chat that follows an imported
// one also the end of that, as long as there is room.
Json said_before(store::Connection& db, const Json& conversation, const std::optional<std::string>& branch);

}  // namespace runs

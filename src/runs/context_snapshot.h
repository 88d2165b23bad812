#pragma once

#include <optional>
#include <string>

#include "base/json.h"

namespace runs {

// The last 20 messages of a loaded conversation as an agent gets them, oldest first. Imported conversations
// can branch: then those that lead to the message `branch`, or to the one where the conversation stands.
Json context_snapshot(const Json& conversation, const std::optional<std::string>& branch);

}  // namespace runs

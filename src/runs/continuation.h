#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "store/connection.h"

// Work that goes on where an earlier run stopped.
namespace runs {

// The prompt of the next part; nothing when the request has had ten already.
std::optional<std::string> continuation_prompt(std::string_view prompt, std::string_view output);

// Whether the answer quotes an obstacle that the run before had reported already.
bool reports_same_obstacle(std::string_view prompt, std::string_view output);

// Makes the waiting `request` go on with the earlier task, for which `handoff` tells what is done
// (handoff.h), and stores it. Fails when that task belongs to another conversation.
void continue_earlier(store::Connection& db, Json& request, const Json& earlier, std::string_view handoff);

}  // namespace runs

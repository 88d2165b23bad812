#pragma once

#include <string>

#include "store/workspace.h"

namespace feeds {

// Returns the data of the day view: {nameDay, prices, zelbot, userName, at}. Waits for all services; one that
// fails doesn't affect the others.
Json load_day_view(store::Workspace& workspace, const std::string& country, const std::string& time_zone);

// Returns the user's login name, null if it doesn't look like a name.
Json user_name();

}  // namespace feeds

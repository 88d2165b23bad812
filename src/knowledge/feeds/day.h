#pragma once

#include <string>

#include "store/workspace.h"

namespace feeds {

// What the person sees at a glance: {nameDay, prices, zelbot, userName, at}. A silent service leaves the
// others unharmed; this waits for all of them.
Json day_at_a_glance(store::Workspace& workspace, const std::string& country, const std::string& time_zone);

// As the system knows them, if that is a name.
Json user_name();

}  // namespace feeds

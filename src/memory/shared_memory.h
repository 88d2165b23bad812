#pragma once

#include <string>
#include <string_view>

#include "store/connection.h"

namespace memory {

// What a run's prompt tells of the shared memory: the user's notes, the project card, agents' notes, matching
// passages of the user's documents and earlier runs that matter for this request. Starts with a line break.
// What an agent made of letters and the like stays in its chat, also for that agent: nobody could tell
// afterwards what else it had made of it.
std::string shared_memory(store::Connection& db, std::string_view project, std::string_view request,
                          std::string_view conversation);

}  // namespace memory

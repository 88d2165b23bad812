#pragma once

#include <string>
#include <string_view>

#include "store/connection.h"

namespace memory {

// Returns the section of a run's prompt about the shared memory: the user's notes, the project card, agents'
// notes, and the passages of the user's documents and earlier runs that match the request. Starts with a line
// break.
//
// Private answers (private_answers.h) are left out, even for the agent that wrote them, because nobody could
// tell afterwards what else it has derived from them.
std::string shared_memory(store::Connection& db, std::string_view project, std::string_view request,
                          std::string_view conversation);

}  // namespace memory

#pragma once

#include "phone/request.h"

namespace phone {

// Sends a message to an agent, as if it were typed at the computer. Returns its run.
Json send(Computer& computer, const Request& request);

// Creates an empty chat with an agent in one of its projects.
Json start_chat(store::Connection& db, const Request& request);

}  // namespace phone

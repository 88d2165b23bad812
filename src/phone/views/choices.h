#pragma once

#include "phone/request.h"

namespace phone {

// Returns the accounts that can answer in a chat, with their models and effort levels, and the choice that
// was made for this chat.
Json choices(store::Connection& db, const Request& request);

// Saves the choice for a chat, or clears it.
Json choose(store::Connection& db, const Request& request);

}  // namespace phone

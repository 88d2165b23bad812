#pragma once

#include "phone/request.h"

namespace phone {

// Which of the person's accounts can answer in a chat, with which models and how much effort, and what was
// chosen for it.
Json choices(store::Connection& db, const Request& request);

// Saves what the phone chose for a chat, or forgets it.
Json choose(store::Connection& db, const Request& request);

}  // namespace phone

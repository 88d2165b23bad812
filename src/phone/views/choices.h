#pragma once

#include "phone/request.h"

namespace phone {

// Returns the accounts that can answer in a chat, with their models and effort levels, and the choice that
// was made for this chat.
Json model_choices(store::Connection& db, const Request& request);

// Saves the choice for a chat, or clears it.
Json choose_model(store::Connection& db, const Request& request);

}  // namespace phone

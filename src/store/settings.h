#pragma once

#include <string>

#include "store/connection.h"

namespace store {

// Returns the language of the interface, "en" by default.
std::string interface_language(Connection& db);

// Copies the front end's local state into the settings, so that the next backup includes it. Never fails: if
// the state can't be read, the previous copy stays.
void back_up_local_state(Connection& db);

}  // namespace store

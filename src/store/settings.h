#pragma once

#include <string>

#include "store/connection.h"

namespace store {

// The chosen language of the interface, "en" where none is chosen.
std::string interface_language(Connection& db);

// Copies the front end's state of this machine into the settings, so that a backup made next carries it.
// Never fails; what cannot be read leaves the last copy.
void keep_local_state(Connection& db);

}  // namespace store

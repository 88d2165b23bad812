#pragma once

#include <vector>

#include "store/connection.h"

namespace store {

// What happens to the records at each opening of the workspace, before anybody else sees it. A failure ends
// the opening, so one record that cannot be opened must not be one. Steps choose their records by the record
// index and open no others.
using StartupStep = void (*)(Connection& db);

const std::vector<StartupStep>& startup_steps();

// For a run that was interrupted: what an agent says on the way becomes part of its answer only at the end,
// which never came.
void keep_last_words(Json& run);

// Agents of earlier versions have none, or a word for one that is no longer drawn.
void give_faces(Connection& db);

}  // namespace store

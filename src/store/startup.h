#pragma once

#include <vector>

#include "store/connection.h"

namespace store {

// Updates records when the first process opens the workspace, before anybody else sees it. A failure aborts
// the opening, so a record that can't be opened must not cause one. To keep the start fast, steps select the
// records of large tables by the record index.
using StartupStep = void (*)(Connection& db);

const std::vector<StartupStep>& startup_steps();

// Keeps the agent's last message of an interrupted run. It would have become part of the answer only at the
// end.
void save_last_message(Json& run);

// Migration: assigns an avatar to agents of earlier versions, which have none or one that no longer exists.
void assign_avatars(Connection& db);

}  // namespace store

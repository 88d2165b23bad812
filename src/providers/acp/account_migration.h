#pragma once

#include "store/workspace.h"

namespace providers::acp {

// Migration: earlier versions stored a separate model for each reasoning effort. Replaces them by one model
// with a list of its efforts.
void migrate_model_efforts(store::Workspace& workspace);

}  // namespace providers::acp

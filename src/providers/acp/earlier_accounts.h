#pragma once

#include "store/workspace.h"

namespace providers::acp {

// Earlier versions kept a model once for each of its efforts. Says of such accounts which model has which.
void tell_efforts_apart(store::Workspace& workspace);

}  // namespace providers::acp

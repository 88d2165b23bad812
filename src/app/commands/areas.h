#pragma once

#include <vector>

#include "app/command.h"

namespace app {

#define AREA(name) std::vector<Command> name();
#include "app/commands/areas.inc"
#undef AREA

}  // namespace app

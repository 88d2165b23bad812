#pragma once

#include <string_view>

#include "base/json.h"

// The steps of an agent's plan, whichever tool it keeps them with: a task's `plan`.
namespace providers {

Json make_step(std::string_view text, std::string_view status);

// Those of one call of the app's own tool `show_steps`; empty when it names none.
Json shown_steps(const Json& arguments);

}  // namespace providers

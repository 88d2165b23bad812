#pragma once

#include <string_view>

#include "base/json.h"

// Steps of an agent's plan, in the same form for all tools that manage them: a task's `plan`.
namespace providers {

Json make_plan_step(std::string_view text, std::string_view status);

// Returns the steps from a call of the app's own tool `show_steps`, empty if it names none.
Json read_plan_steps(const Json& arguments);

}  // namespace providers

#pragma once

#include <string>

#include "base/json.h"

namespace store {

// The project in which an agent works; empty where it has none.
std::string first_project(const Json& agent);

}  // namespace store

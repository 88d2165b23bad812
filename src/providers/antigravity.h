#pragma once

#include <filesystem>
#include <stop_token>

#include "base/json.h"
#include "platform/child.h"

namespace providers {

// With nothing but its environment, which has no keys: whoever is signed in counts.
platform::Program antigravity_program();

// The limits that the Antigravity program tells of whoever is signed in to it: as accounts::Reporter.
Json observe_antigravity(const std::filesystem::path& profile_folder, const std::stop_token& stop);

}  // namespace providers

#pragma once

#include <filesystem>
#include <stop_token>

#include "base/json.h"

namespace providers {

// The limits that the Antigravity program tells of whoever is signed in to it: as accounts::Reporter.
Json observe_antigravity(const std::filesystem::path& profile_folder, const std::stop_token& stop);

}  // namespace providers

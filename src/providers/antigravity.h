#pragma once

#include <filesystem>
#include <stop_token>

#include "base/json.h"
#include "platform/child.h"

namespace providers {

// Returns the Antigravity program without arguments. Its environment contains no API keys, so that it uses
// the signed-in account.
platform::Program antigravity_program();

// Returns the usage limits of the account that is signed in to the Antigravity program; see
// accounts::Reporter.
Json observe_antigravity(const std::filesystem::path& profile_folder, const std::stop_token& stop);

}  // namespace providers

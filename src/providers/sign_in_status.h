#pragma once

#include <chrono>
#include <filesystem>

#include "base/json.h"

namespace providers {

// Asks the account's official program whether somebody is signed in, and who. See accounts::Discover.
Json discover_sign_in(const std::filesystem::path& profile_folder, const Json& account,
                      std::chrono::milliseconds time = std::chrono::seconds{15});

}  // namespace providers

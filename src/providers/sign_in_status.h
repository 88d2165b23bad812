#pragma once

#include <chrono>
#include <filesystem>
#include <stop_token>

#include "base/json.h"

namespace providers {

// Asks the account's official program whether it is signed in, and with which identity; see
// accounts::Discover.
Json discover_sign_in(const std::filesystem::path& profile_folder, const Json& account,
                      const std::stop_token& stop = {},
                      std::chrono::milliseconds timeout = std::chrono::seconds{15});

}  // namespace providers

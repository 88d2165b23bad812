#pragma once

#include <filesystem>
#include <optional>
#include <string_view>

#include "base/json.h"
#include "platform/child.h"
#include "store/profile.h"

namespace providers {

// The folder in which an agent program keeps an account's settings, sign-in and conversations: the program's
// usual one for the profile "default", else one of the account's own in the workspace. Fails with "Missing
// account id" or "Invalid account id".
std::filesystem::path agent_home(const std::filesystem::path& profile_folder, const Json& account);

// The account's official program, ready for its arguments: with the account's own folder, and without any
// key, address or model that the app inherited.
platform::Program prepare_agent(const std::filesystem::path& profile_folder, const Json& account);

// The same for whatever program the account has.
platform::Program prepare_program(store::Profile& profile, const Json& account);

// The app's own, with what all agents get.
platform::Environment agent_environment(const std::filesystem::path& program);

// Where programs work that only tell about an account.
std::filesystem::path metadata_folder(const std::filesystem::path& profile_folder);

// Whether this program takes the option. An older one would refuse it, and with it the whole run.
bool knows_option(const std::filesystem::path& program, std::string_view option);

}  // namespace providers

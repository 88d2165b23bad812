#pragma once

#include <filesystem>
#include <optional>
#include <string_view>

#include "base/json.h"
#include "platform/child.h"
#include "store/profile.h"

namespace providers {

// Returns the folder in which an agent program keeps an account's settings, sign-in and conversations: the
// program's usual one for the profile "default", otherwise a separate one in the profile's folder. Fails with
// "Missing account id" or "Invalid account id".
std::filesystem::path agent_home(const std::filesystem::path& profile_folder, const Json& account);

// Returns the account's official program without arguments. Its environment names the account's own folder,
// and contains no keys, addresses or models inherited from the app.
platform::Program prepare_agent(const std::filesystem::path& profile_folder, const Json& account);

// Like prepare_agent(), but for all kinds of agent programs.
platform::Program prepare_program(store::Profile& profile, const Json& account);

// Returns the user's environment with the additions that all agents get.
platform::Environment agent_environment(const std::filesystem::path& program);

// Returns the working folder for programs that only report about an account.
std::filesystem::path metadata_folder(const std::filesystem::path& profile_folder);

// Whether this version of the program supports the option. An older one would reject it, and the run would
// fail.
bool supports_option(const std::filesystem::path& program, std::string_view option);

}  // namespace providers

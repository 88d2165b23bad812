#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "base/json.h"
#include "platform/child.h"
#include "programs/policy.h"
#include "programs/policy_folder.h"

namespace programs {

// Checks on this computer that a confined program can't read other files, reach the network or see other
// processes. Returns the program that confines them; fails with a message if that isn't possible. The result
// is cached for a minute.
std::filesystem::path check_isolation(const std::filesystem::path& profile);

// Like check_isolation(), but returns {available, error, obstacle} for the front end (platform/confined.h).
Json isolation_status(const std::filesystem::path& profile);

// A policy for the work folder and the programs with these names, saved in its policy folder.
struct PreparedPolicy {
    Policy policy;
    PolicyFolder folder;
};
PreparedPolicy prepare_policy(const std::filesystem::path& profile, const std::filesystem::path& work_folder,
                              const std::vector<std::string>& names);

// Returns {command, args} of the tool server that offers these programs.
Json tool_server_entry(const PreparedPolicy& prepared);

// Runs a shell command confined to its folder. It may start the programs in `names`, and the one that it
// begins with if that is a common tool such as npm or git.
platform::Outcome run_command(const std::filesystem::path& profile, std::vector<std::string> names,
                              const platform::Program& command, const platform::Limits& limits);

}  // namespace programs

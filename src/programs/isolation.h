#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "base/json.h"
#include "platform/child.h"
#include "programs/policy.h"
#include "programs/policy_folder.h"

namespace programs {

// Proves on this computer that a confined program can neither read other files, nor reach the network, nor
// see other processes. Gives what confines them; fails with the sentence that says that there is none. The
// answer holds for a minute.
std::filesystem::path check_isolation(const std::filesystem::path& profile);

// The same for a page: {available, error}, and what stands in the way (platform/confined.h).
Json isolation_status(const std::filesystem::path& profile);

// A policy for the work folder and the programs of these names, written to its folder.
struct Prepared {
    Policy policy;
    PolicyFolder folder;
};
Prepared prepare(const std::filesystem::path& profile, const std::filesystem::path& work_folder,
                 const std::vector<std::string>& names);

// The tool server that offers them: {command, args}.
Json tool_server(const Prepared& prepared);

// Runs a shell command confined to its folder, with these programs and the one that it begins with.
platform::Outcome run_command(const std::filesystem::path& profile, std::vector<std::string> names,
                              const platform::Program& command, const platform::Limits& limits);

}  // namespace programs

#pragma once

#include <filesystem>
#include <memory>

#include "store/workspace.h"

namespace health {

// Creates the key that seals all data, if there never was a workspace. Call before anything is sealed.
void prepare_sealing(const std::filesystem::path& profile);

// Opens the profile's workspace, or fails with a message that tells what was kept. Creates nothing in place
// of a lost database and leaves a damaged one as it is. First installs a copy that an earlier run has
// prepared. Call once, with the profile's lock held and before anybody else opens the database.
std::unique_ptr<store::Workspace> open_workspace(const std::filesystem::path& profile,
                                                 const std::vector<store::StartupStep>& other_steps = {});

}  // namespace health

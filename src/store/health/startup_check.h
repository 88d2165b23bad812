#pragma once

#include <filesystem>
#include <memory>

#include "store/workspace.h"

namespace health {

// Where there never was a workspace, makes the key that everything in it is sealed with. To be called before
// anything is sealed.
void prepare_sealing(const std::filesystem::path& profile);

// Opens the profile's workspace, or fails with a sentence that says what was kept. Nothing is created in the
// place of a database that got lost, and a damaged one stays as it is. A repaired copy that an earlier run
// prepared is installed before. To be called once, while the profile's lock is held and nobody else has the
// database open.
std::unique_ptr<store::Workspace> open_workspace(const std::filesystem::path& profile,
                                                 const std::vector<store::StartupStep>& later = {});

}  // namespace health

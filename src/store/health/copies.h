#pragma once

#include <filesystem>
#include <functional>
#include <stop_token>
#include <vector>

namespace health {

// Whole copies of a workspace database in the `backups` folder beside it, checked after writing. They are
// read through a connection of their own, so nobody waits for them and no lock is needed; call
// store::keep_local_state() before, so that they carry the front end's preferences.

std::filesystem::path make_manual_copy(
    const std::filesystem::path& workspace);  // kept until the user deletes it

// Before something that could damage the workspace. Three such copies are kept, those in `needed` among them;
// the first to go hold only what another copy had brought.
std::filesystem::path make_safety_copy(const std::filesystem::path& workspace,
                                       const std::vector<std::filesystem::path>& needed = {});

// In place of an automatic backup, for a workspace that is too large for those. The one before it goes.
std::filesystem::path make_large_copy(const std::filesystem::path& workspace,
                                      const std::stop_token& stop = {});

// For work that copies the workspace: where that fails because its file is damaged, says so. To find out, all
// of the file is read.
void or_tell_damage(const std::filesystem::path& workspace, const std::stop_token& stop,
                    const std::function<void()>& copy);

}  // namespace health

#pragma once

#include <filesystem>
#include <functional>
#include <stop_token>
#include <vector>

namespace health {

// Full copies of a workspace database in the `backups` folder beside it, checked after writing. They are read
// through a separate connection, so no lock is needed and nobody waits. Call store::back_up_local_state()
// first to include the front end's preferences.

// The copy is kept until the user deletes it, one beyond 2 GiB only until the next such copy.
std::filesystem::path make_manual_copy(const std::filesystem::path& workspace);

// Makes a copy before an operation that could damage the workspace. Three such copies are kept, including
// those in `needed`. Copies of an unchanged restored backup are deleted first.
std::filesystem::path make_safety_copy(const std::filesystem::path& workspace,
                                       const std::vector<std::filesystem::path>& needed = {});

// Makes a plain copy in place of an automatic backup, for a workspace that is too large for those. Deletes
// the previous one.
std::filesystem::path make_large_copy(const std::filesystem::path& workspace,
                                      const std::stop_token& stop = {});

// Runs `copy`. If it fails, reads the whole workspace file, and fails with `damage_failure` if that is
// damaged.
void or_report_damage(const std::filesystem::path& workspace, const std::stop_token& stop,
                      const std::function<void()>& copy);

}  // namespace health

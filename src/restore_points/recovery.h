#pragma once

#include <filesystem>

namespace restore_points {

// Removes what a git that was killed has left in a store that nobody else uses.
void remove_leftovers(const std::filesystem::path& store);

// At the start of the app, the same for all stores, and for the project folders in which files were being
// replaced.
void recover_after_crash(const std::filesystem::path& profile);

// Restore points are made without waiting for the disk, so a crash of the whole system can tear the last of
// them, and with it every later one that builds on its files. At a store's first use after each start of the
// system, what is torn is taken out, and the next restore point reads the folder anew.
void recover_after_system_start(const std::filesystem::path& store);

}  // namespace restore_points

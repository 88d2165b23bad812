#pragma once

#include <filesystem>

namespace restore_points {

// Removes what a killed git has left in a store that no one else uses.
void remove_leftovers(const std::filesystem::path& store);

// Called when the app starts. Removes the leftovers from all stores, and from the project folders in which
// files were being replaced.
void recover_after_crash(const std::filesystem::path& profile);

// Restore points are created without waiting for the disk, so a system crash or an unplugged disk can damage
// the latest ones, and with them later ones that reuse their files. At the first use of a store after each
// start of the app, this removes damaged data. The next restore point then reads the folder again.
void repair_on_first_use(const std::filesystem::path& store);

}  // namespace restore_points

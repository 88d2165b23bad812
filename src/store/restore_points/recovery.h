#pragma once

#include <filesystem>

namespace restore_points {

// Restore points are made without waiting for the disk, so a crash of the whole system can tear the last of
// them, and with it every later one that builds on its files. At a store's first use after each start of the
// system, what is torn is taken out, and the next restore point reads the folder anew.
void recover_after_system_start(const std::filesystem::path& store);

}  // namespace restore_points

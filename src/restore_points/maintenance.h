#pragma once

#include <filesystem>

namespace restore_points {

// Syncs a new restore point to the disk on a background thread, and packs loose objects once there are many.
// Never deletes anything; restore points can be created meanwhile.
void maintain_later(const std::filesystem::path& store);

// Waits until all pending maintenance is done.
void finish_maintenance();

}  // namespace restore_points

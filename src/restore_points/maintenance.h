#pragma once

#include <filesystem>

namespace restore_points {

// Brings a new restore point to the disk and, once many loose objects have gathered, packs them. Nothing is
// ever deleted, and restore points can be made meanwhile.
void maintain_later(const std::filesystem::path& store);

// Returns when nothing is left to do.
void finish_maintenance();

}  // namespace restore_points

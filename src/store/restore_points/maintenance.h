#pragma once

#include <filesystem>

namespace restore_points {

// Packs a store's loose objects in the background once many have gathered. Nothing is ever deleted, and
// restore points can be made meanwhile.
void maintain_later(const std::filesystem::path& store);

// Returns when nothing is left to do.
void finish_maintenance();

}  // namespace restore_points

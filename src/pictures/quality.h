#pragma once

#include <cstdint>
#include <filesystem>

#include "pictures/picture.h"

namespace pictures {

struct Quality {
    Size size;
    std::uint64_t perceptual_hash = 0;  // perceptual hash; near-duplicates differ in few bits
    double sharpness = 0;
    double brightness = 0;  // 0 to 255
};

Quality measure_quality(const std::filesystem::path& path);

}  // namespace pictures

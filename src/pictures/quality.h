#pragma once

#include <cstdint>
#include <filesystem>

#include "pictures/picture.h"

namespace pictures {

struct Quality {
    Size size;
    std::uint64_t likeness = 0;  // near-copies differ in a few bits only
    double sharpness = 0;
    double brightness = 0;  // 0 to 255
};

// What can be told of a photo without looking at it.
Quality measure_quality(const std::filesystem::path& path);

}  // namespace pictures

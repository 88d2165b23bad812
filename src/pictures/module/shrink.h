#pragma once

#include <vector>

#include "pictures/module/source.h"

namespace pictures {

struct Picture {
    int width = 0;
    int height = 0;
    std::vector<Byte> pixels;  // 8-bit RGB
};

// Reads the picture and makes it fit into the longest side, with a linear filter. Never enlarges.
Picture shrink(Source& source, int longest_side);

Picture upright(Picture picture, int orientation);

}  // namespace pictures

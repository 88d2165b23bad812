#pragma once

#include <algorithm>
#include <array>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <gtest/gtest.h>

#include "base/files.h"
#include "pictures/photo.h"
#include "store/failure_of.h"
#include "store/test_workspace.h"

namespace pictures {

inline constexpr Colour red{230, 20, 20};
inline constexpr Colour blue{20, 20, 230};
inline constexpr Colour white{255, 255, 255};
inline constexpr Colour grey{128, 128, 128};

using Paint = std::function<Colour(int x, int y)>;

inline void paint(const std::filesystem::path& file, Size size, const Paint& colour_at) {
    Picture picture{size};
    for (int y = 0; y < size.height; ++y) {
        for (int x = 0; x < size.width; ++x) {
            const Colour colour = colour_at(x, y);
            std::ranges::copy(std::array{colour.red, colour.green, colour.blue}, picture.at(x, y));
        }
    }
    base::write_file(file, module().write_jpeg(picture, 95));
}

inline Picture look_at(const std::filesystem::path& file) {
    return open_picture(file, [](Size photo) { return Cut{0, 0, photo, photo}; });
}

inline void expect_colour(const Picture& picture, int x, int y, Colour expected) {
    const Byte* const pixel = picture.at(x, y);
    const int off = std::abs(pixel[0] - expected.red) + std::abs(pixel[1] - expected.green) +
                    std::abs(pixel[2] - expected.blue);
    EXPECT_LE(off, 24) << "at " << x << ", " << y << ": " << int(pixel[0]) << ' ' << int(pixel[1]) << ' '
                       << int(pixel[2]);
}

}  // namespace pictures

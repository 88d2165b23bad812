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

inline constexpr Color red{230, 20, 20};
inline constexpr Color blue{20, 20, 230};
inline constexpr Color white{255, 255, 255};
inline constexpr Color grey{128, 128, 128};

using Paint = std::function<Color(int x, int y)>;

inline void paint_picture(const std::filesystem::path& file, Size size, const Paint& color_at) {
    Picture picture{size};
    for (int y = 0; y < size.height; ++y) {
        for (int x = 0; x < size.width; ++x) {
            const Color color = color_at(x, y);
            std::ranges::copy(std::array{color.red, color.green, color.blue}, picture.at(x, y));
        }
    }
    base::write_file(file, module().write_jpeg(picture, 95));
}

inline Picture read_pixels(const std::filesystem::path& file) {
    return open_picture(file, [](Size photo) { return Cut{0, 0, photo, photo}; });
}

inline void expect_color(const Picture& picture, int x, int y, Color expected) {
    const Byte* const pixel = picture.at(x, y);
    const int off = std::abs(pixel[0] - expected.red) + std::abs(pixel[1] - expected.green) +
                    std::abs(pixel[2] - expected.blue);
    EXPECT_LE(off, 24) << "at " << x << ", " << y << ": " << int(pixel[0]) << ' ' << int(pixel[1]) << ' '
                       << int(pixel[2]);
}

}  // namespace pictures

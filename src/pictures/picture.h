#pragma once

#include <cstddef>
#include <vector>

namespace pictures {

using Byte = unsigned char;

struct Size {
    int width = 0;
    int height = 0;
    friend bool operator==(const Size&, const Size&) = default;
};

struct Color {
    Byte red = 0;
    Byte green = 0;
    Byte blue = 0;
    friend bool operator==(const Color&, const Color&) = default;
};

// Pixels in rows from the top. Each has one byte (gray), three (red, green, blue) or four (also opacity).
struct Picture {
    explicit Picture(Size size, int channels = 3)
        : size(size),
          channels(channels),
          pixels(std::size_t(size.width) * std::size_t(size.height) * std::size_t(channels)) {}

    std::size_t offset(int x, int y) const {
        return (std::size_t(y) * std::size_t(size.width) + std::size_t(x)) * std::size_t(channels);
    }
    Byte* at(int x, int y) { return pixels.data() + offset(x, y); }
    const Byte* at(int x, int y) const { return pixels.data() + offset(x, y); }

    Size size;
    int channels;
    std::vector<Byte> pixels;
};

}  // namespace pictures

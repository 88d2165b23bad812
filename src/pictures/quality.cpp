#include "pictures/quality.h"

#include <numeric>

#include "base/failure.h"
#include "pictures/photo.h"

namespace pictures {

namespace {

// Each bit tells whether a pixel is brighter than the one to its right.
std::uint64_t compute_perceptual_hash(const Picture& grey) {
    std::uint64_t bits = 0;
    for (int y = 0; y < grey.size.height; ++y) {
        for (int x = 0; x + 1 < grey.size.width; ++x)
            bits = bits << 1 | std::uint64_t(*grey.at(x, y) > *grey.at(x + 1, y));
    }
    return bits;
}

// Returns the variance of the Laplacian, which is close to zero for a blurred photo.
double sharpness_of(const Picture& grey) {
    const auto [width, height] = grey.size;
    if (width < 3 || height < 3) return 0;
    double sum = 0;
    double squares = 0;
    for (int y = 1; y < height - 1; ++y) {
        for (int x = 1; x < width - 1; ++x) {
            const Byte* const pixel = grey.at(x, y);
            const double edge = 4 * pixel[0] - pixel[-1] - pixel[1] - pixel[-width] - pixel[width];
            sum += edge;
            squares += edge * edge;
        }
    }
    const double count = double(width - 2) * (height - 2);
    return squares / count - sum / count * (sum / count);
}

double brightness_of(const Picture& grey) {
    return std::accumulate(grey.pixels.begin(), grey.pixels.end(), 0.0) / double(grey.pixels.size());
}

}  // namespace

Quality measure_quality(const std::filesystem::path& path) {
    Quality quality;
    const auto choose = [&](Size photo) {
        quality.size = photo;
        return std::vector{Cut{0, 0, photo, {9, 8}}, fit(photo, {256, 256}), fit(photo, {64, 64})};
    };
    const std::string file = read_photo_file(path);
    base::or_fail("Picture cannot be decoded", [&] {
        const auto small =
            module().read(file, choose, {.filter = Filter::linear, .channels = 1, .every_pixel = true});
        quality.perceptual_hash = compute_perceptual_hash(small[0]);
        quality.sharpness = sharpness_of(small[1]);
        quality.brightness = brightness_of(small[2]);
    });
    return quality;
}

}  // namespace pictures

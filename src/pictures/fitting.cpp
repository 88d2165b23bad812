#include "pictures/fitting.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "pictures/photo.h"

namespace pictures {

namespace {

const ReadOptions any_size{.longest_side = std::numeric_limits<int>::max(), .max_bytes = 512 << 20};

int to_pixels(double length) {
    return std::max(1, static_cast<int>(length));
}

// Returns the size of the photo after cutting it to a valid shape.
Size cropped_size(Size photo, const Bounds& bounds) {
    Size part = photo;
    if (bounds.tallest > 0) part.height = std::min(part.height, to_pixels(photo.width * bounds.tallest));
    if (bounds.widest > 0) part.width = std::min(part.width, to_pixels(photo.height * bounds.widest));
    return part;
}

std::string write_scaled(std::string_view file, Size part, double scale) {
    constexpr int quality = 90;
    const Size size{to_pixels(part.width * scale), to_pixels(part.height * scale)};
    const auto choose = [&](Size photo) {
        return std::vector{Cut{(photo.width - part.width) / 2, (photo.height - part.height) / 2, part, size}};
    };
    return module().write_jpeg(module().read(file, choose, any_size).at(0), quality);
}

}  // namespace

std::optional<std::string> fit_to_bounds(std::string_view file, const Bounds& bounds) {
    if (bounds.pixels == 0 && bounds.tallest == 0 && bounds.widest == 0 &&
        (bounds.bytes == 0 || file.size() <= bounds.bytes))
        return std::nullopt;
    try {
        Size photo;
        module().read(
            file,
            [&](Size size) {
                photo = size;
                return std::vector<Cut>{};
            },
            any_size);
        const Size part = cropped_size(photo, bounds);
        const double pixels = double(part.width) * part.height;
        double scale = 1;
        if (bounds.pixels > 0) scale = std::min(1.0, std::sqrt(double(bounds.pixels) / pixels));
        if (part == photo && scale == 1 && (bounds.bytes == 0 || file.size() <= bounds.bytes))
            return std::nullopt;
        std::string jpeg = write_scaled(file, part, scale);
        while (bounds.bytes > 0 && jpeg.size() > bounds.bytes) {
            scale *= std::min(0.95, std::sqrt(double(bounds.bytes) / double(jpeg.size())));
            jpeg = write_scaled(file, part, scale);
        }
        return jpeg;
    } catch (const Failure&) {
        return std::nullopt;
    }
}

}  // namespace pictures

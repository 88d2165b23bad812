#include "pictures/convert.h"

#include <algorithm>
#include <limits>

#include "base/failure.h"
#include "pictures/photo.h"

namespace pictures {

namespace {

constexpr int quality = 85;
const ReadOptions any_size{.filter = Filter::linear,
                           .channels = 3,
                           .every_pixel = false,
                           .hidden_colors = true,
                           .longest_side = std::numeric_limits<int>::max(),
                           .max_bytes = 512 << 20};

Cut shrink(Size photo, int longest_side) {
    if (std::max(photo.width, photo.height) <= longest_side) return {0, 0, photo, photo};
    return fit(photo, {longest_side, longest_side});
}

}  // namespace

std::optional<std::string> convert_to_jpeg(const std::filesystem::path& path, int longest_side) {
    auto jpegs = convert_to_jpegs(path, {longest_side});
    if (!jpegs) return std::nullopt;
    return std::move(jpegs->front());
}

std::optional<std::vector<std::string>> convert_to_jpegs(const std::filesystem::path& path,
                                                         const std::vector<int>& longest_sides) {
    const auto choose = [&](Size photo) {
        std::vector<Cut> cuts;
        for (const int side : longest_sides)
            cuts.push_back(shrink(photo, side));
        return cuts;
    };
    try {
        std::vector<std::string> jpegs;
        for (const Picture& picture : module().read(read_photo_file(path), choose, any_size))
            jpegs.push_back(module().write_jpeg(picture, quality));
        return jpegs;
    } catch (const std::exception&) {
        return std::nullopt;
    }
}

std::optional<Size> picture_size(const std::filesystem::path& path) {
    std::optional<Size> size;
    try {
        const auto record_size = [&](Size photo) {
            size = photo;
            return std::vector<Cut>{};
        };
        module().read(read_photo_file(path), record_size, any_size);
    } catch (const std::exception&) {
        return std::nullopt;
    }
    return size;
}

}  // namespace pictures

#include "pictures/preview.h"

#include "base/failure.h"
#include "pictures/photo.h"

namespace pictures {

namespace {

// An area, in fractions of the picture's width and height.
struct Zone {
    float left;
    float top;
    float right;
    float bottom;
};

std::vector<Zone> covered_zones(std::string_view placement) {
    if (placement == "story" || placement == "short" || placement == "reel" || placement == "tiktok")
        return {{0, 0, 1, 0.14F}, {0, 0.8F, 1, 1}, {0.86F, 0.45F, 1, 0.8F}};
    if (placement == "grid") return {{0, 0, 0.125F, 1}, {0.875F, 0, 1, 1}};
    return {};
}

void tint(Picture& picture, const Zone& zone) {
    const auto to_pixels = [](float part, int length) { return static_cast<int>(part * float(length)); };
    const auto [width, height] = picture.size;
    for (int y = to_pixels(zone.top, height); y < to_pixels(zone.bottom, height); ++y) {
        for (int x = to_pixels(zone.left, width); x < to_pixels(zone.right, width); ++x) {
            Byte* const pixel = picture.at(x, y);
            pixel[0] = static_cast<Byte>((pixel[0] + 460) / 3);
            pixel[1] /= 3;
            pixel[2] /= 3;
        }
    }
}

}  // namespace

std::string render_post_preview(const std::filesystem::path& path, std::string_view placement) {
    constexpr int quality = 75;
    constexpr Size max_size{720, 1280};
    Picture picture =
        open_picture(path, [&](Size photo) { return fit(photo, max_size); }, {.filter = Filter::linear});
    for (const Zone& zone : covered_zones(placement))
        tint(picture, zone);
    return base::or_fail("Cannot render the preview", [&] { return module().write_jpeg(picture, quality); });
}

}  // namespace pictures

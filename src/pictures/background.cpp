#include "pictures/background.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "base/failure.h"
#include "base/files.h"
#include "pictures/photo.h"

namespace pictures {

namespace {

using BackgroundMask = std::vector<bool>;  // for each pixel, whether it belongs to the background

std::vector<std::size_t> border_pixels(Size size) {
    const auto [width, height] = size;
    std::vector<std::size_t> pixels;
    const auto add = [&](int x, int y) {
        pixels.push_back(std::size_t(y) * std::size_t(width) + std::size_t(x));
    };
    for (int x = 0; x < width; ++x) {
        add(x, 0);
        add(x, height - 1);
    }
    for (int y = 0; y < height; ++y) {
        add(0, y);
        add(width - 1, y);
    }
    return pixels;
}

Byte border_channel_median(const Picture& picture, const std::vector<std::size_t>& border,
                           std::size_t channel) {
    std::vector<Byte> values;
    for (const std::size_t pixel : border)
        values.push_back(picture.pixels[3 * pixel + channel]);
    const auto middle = values.begin() + static_cast<std::ptrdiff_t>(values.size() / 2);
    std::ranges::nth_element(values, middle);
    return *middle;
}

// Returns all pixels that are reached from the border through pixels close to its median color.
BackgroundMask find_background(const Picture& picture, double tolerance) {
    const std::vector<std::size_t> border = border_pixels(picture.size);
    std::array<double, 3> color{};
    for (std::size_t channel = 0; channel < 3; ++channel)
        color[channel] = border_channel_median(picture, border, channel);

    BackgroundMask mask(picture.pixels.size() / 3);
    std::vector<std::size_t> pending;
    const auto flood_background_pixel = [&](std::size_t pixel) {
        if (mask[pixel]) return;
        double distance = 0;
        for (std::size_t channel = 0; channel < 3; ++channel)
            distance += std::pow(picture.pixels[3 * pixel + channel] - color[channel], 2);
        if (std::sqrt(distance) > tolerance) return;
        mask[pixel] = true;
        pending.push_back(pixel);
    };
    std::ranges::for_each(border, flood_background_pixel);
    const auto width = std::size_t(picture.size.width);
    while (!pending.empty()) {
        const std::size_t pixel = pending.back();
        pending.pop_back();
        if (pixel % width > 0) flood_background_pixel(pixel - 1);
        if (pixel % width + 1 < width) flood_background_pixel(pixel + 1);
        if (pixel >= width) flood_background_pixel(pixel - width);
        if (pixel + width < mask.size()) flood_background_pixel(pixel + width);
    }
    return mask;
}

// Fills the background. The product's outline is mixed with it in equal parts, so that it doesn't look cut
// out.
void fill_background(Picture& picture, const BackgroundMask& mask, Color background) {
    const std::array<Byte, 3> color{background.red, background.green, background.blue};
    const auto width = std::size_t(picture.size.width);
    const auto touches_background = [&](std::size_t pixel) {
        return (pixel % width > 0 && mask[pixel - 1]) || (pixel % width + 1 < width && mask[pixel + 1]) ||
               (pixel >= width && mask[pixel - width]) ||
               (pixel + width < mask.size() && mask[pixel + width]);
    };
    for (std::size_t pixel = 0; pixel < mask.size(); ++pixel) {
        if (!mask[pixel] && !touches_background(pixel)) continue;
        for (std::size_t channel = 0; channel < 3; ++channel) {
            Byte& value = picture.pixels[3 * pixel + channel];
            value = mask[pixel] ? color[channel] : static_cast<Byte>((color[channel] + value) / 2);
        }
    }
}

std::vector<int> subject_luma_values(const Picture& picture, const BackgroundMask& mask) {
    std::vector<int> values;
    for (std::size_t pixel = 0; pixel < mask.size(); ++pixel) {
        const Byte* const at = picture.pixels.data() + 3 * pixel;
        if (!mask[pixel]) values.push_back((299 * at[0] + 587 * at[1] + 114 * at[2]) / 1000);
    }
    return values;
}

void stretch_contrast(Picture& picture, const BackgroundMask& mask) {
    constexpr std::size_t min_pixels = 100;
    constexpr int min_contrast = 40;
    std::vector<int> values = subject_luma_values(picture, mask);
    if (values.size() <= min_pixels) return;
    std::ranges::sort(values);
    const int dark = values[values.size() / 100];
    const int bright = values[99 * values.size() / 100];
    if (bright - dark <= min_contrast) return;

    std::array<Byte, 256> stretched{};
    for (int value = 0; value < 256; ++value)
        stretched[std::size_t(value)] =
            static_cast<Byte>(std::clamp(double(value - dark) / (bright - dark) * 255, 0.0, 255.0));
    for (std::size_t i = 0; i < picture.pixels.size(); ++i)
        if (!mask[i / 3]) picture.pixels[i] = stretched[picture.pixels[i]];
}

Cut limit_size(Size photo) {
    constexpr int longest_side = 2000;
    if (std::max(photo.width, photo.height) <= longest_side) return {0, 0, photo, photo};
    return fit(photo, {longest_side, longest_side});
}

}  // namespace

double clean_picture_background(const std::filesystem::path& source, const std::filesystem::path& output,
                                Color background, double tolerance) {
    constexpr int quality = 75;
    Picture picture = open_picture(source, limit_size);
    const BackgroundMask mask = find_background(picture, tolerance);
    const double share = double(std::ranges::count(mask, true)) / double(mask.size());
    if (share < 0.08 || share > 0.92)
        throw Failure{
            "The background is not plain enough to clean automatically (it is busy, or the subject touches "
            "every edge). Use a plain backdrop when photographing, or keep the original."};
    fill_background(picture, mask, background);
    stretch_contrast(picture, mask);
    base::or_fail("Cannot save the cleaned picture",
                  [&] { base::write_file(output, module().write_jpeg(picture, quality)); });
    return std::round(share * 100);
}

}  // namespace pictures

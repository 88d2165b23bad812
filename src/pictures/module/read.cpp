#include <algorithm>

#include "base/failure.h"
#include "pictures/module/colors.h"
#include "pictures/module/functions.h"
#include "pictures/module/memory_reservation.h"
#include "pictures/module/scaler.h"
#include "pictures/module/source.h"

namespace pictures {

namespace {

std::unique_ptr<Source> open_source(std::string_view file) {
    if (file.starts_with("\xFF\xD8\xFF")) return open_jpeg(file);
    if (file.starts_with("\x89PNG\r\n\x1A\n")) return open_png(file);
    if (file.starts_with("GIF87a") || file.starts_with("GIF89a")) return open_gif(file);
    if (file.starts_with("RIFF") && file.substr(0, 12).ends_with("WEBP")) return open_webp(file);
    throw Failure{"Unknown kind of picture"};
}

// How a picture is stored in its file: whether rows and columns are swapped, and from which edges they are
// read.
struct Orientation {
    explicit Orientation(int exif)
        : swaps_axes(exif >= 5),
          from_right(exif == 2 || exif == 3 || exif == 7 || exif == 8),
          from_bottom(exif == 3 || exif == 4 || exif == 6 || exif == 7) {}

    Size size(Size other) const { return swaps_axes ? Size{other.height, other.width} : other; }

    bool swaps_axes;
    bool from_right;
    bool from_bottom;
};

Picture make_upright(Picture picture, const Orientation& orientation) {
    if (!orientation.swaps_axes && !orientation.from_right && !orientation.from_bottom) return picture;
    Picture result{orientation.size(picture.size), picture.channels};
    Byte* into = result.pixels.data();
    for (int y = 0; y < result.size.height; ++y) {
        for (int x = 0; x < result.size.width; ++x) {
            int from_x = orientation.swaps_axes ? y : x;
            int from_y = orientation.swaps_axes ? x : y;
            if (orientation.from_right) from_x = picture.size.width - 1 - from_x;
            if (orientation.from_bottom) from_y = picture.size.height - 1 - from_y;
            into = std::copy_n(picture.at(from_x, from_y), picture.channels, into);
        }
    }
    return result;
}

void check_memory(Size size, const ReadOptions& options) {
    if (std::uint64_t(size.width) * std::uint64_t(size.height) * 3 > options.max_bytes)
        throw Failure{"Picture is too large or invalid", too_large};
}

void check_size(Size photo, const ReadOptions& options) {
    if (photo.width <= 0 || photo.height <= 0) throw Failure{"Picture is empty"};
    if (std::max(photo.width, photo.height) > options.longest_side)
        throw Failure{"Picture is too large or invalid", too_large};
    check_memory(photo, options);
}

// Converts the cut to the rows of the source, which may have a reduced size.
Scaler scaler_for(Cut cut, const Source& source, const Orientation& orientation, const ReadOptions& options) {
    if (orientation.swaps_axes) std::swap(cut.left, cut.top);
    cut.part = orientation.size(cut.part);
    if (orientation.from_right) cut.left = source.full_size.width - cut.left - cut.part.width;
    if (orientation.from_bottom) cut.top = source.full_size.height - cut.top - cut.part.height;
    const double across = double(source.size.width) / source.full_size.width;
    const double down = double(source.size.height) / source.full_size.height;
    return {{cut.left * across, cut.part.width * across},
            {cut.top * down, cut.part.height * down},
            orientation.size(cut.size),
            options.channels,
            options.filter};
}

double largest_scale(const std::vector<Cut>& cuts) {
    double scale = 0;
    for (const Cut& cut : cuts)
        scale = std::max(
            {scale, double(cut.size.width) / cut.part.width, double(cut.size.height) / cut.part.height});
    return scale;
}

// Converts a row to the format of Scaler. Transparent pixels become white, unless the opacity is wanted: then
// colors are multiplied by it, so that hidden ones don't show through at the edges.
void convert_row(const Byte* row, const Source& source, int target_channels, std::vector<float>& into) {
    float* value = into.data();
    for (int x = 0; x < source.size.width; ++x, row += source.channels) {
        if (source.channels == 1) {
            *value++ = row[0];
            continue;
        }
        const float opacity = source.channels == 4 ? float(row[3]) / 255 : 1;
        const float background = target_channels == 4 ? 0 : 255 * (1 - opacity);
        const float red = float(row[0]) * opacity + background;
        const float green = float(row[1]) * opacity + background;
        const float blue = float(row[2]) * opacity + background;
        if (target_channels == 1) {
            *value++ = 0.299F * red + 0.587F * green + 0.114F * blue;
            continue;
        }
        *value++ = red;
        *value++ = green;
        *value++ = blue;
        *value++ = 255 * opacity;
    }
}

std::vector<Picture> scale_cuts(Source& source, const std::vector<Cut>& cuts, const ReadOptions& options) {
    const Orientation orientation{source.orientation};
    source.start({.grey = options.channels == 1,
                  .opacity = !options.hidden_colors,
                  .scale = options.every_pixel ? 1 : largest_scale(cuts)});
    std::vector<Scaler> scalers;
    for (const Cut& cut : cuts)
        scalers.push_back(scaler_for(cut, source, orientation, options));

    std::vector<float> row(std::size_t(source.size.width) * floats_per_pixel(options.channels));
    for (int y = 0; y < source.size.height; ++y) {
        convert_row(source.next_row(), source, options.channels, row);
        for (Scaler& scaler : scalers)
            scaler.add_row(row.data());
    }

    std::vector<Picture> pictures;
    for (Scaler& scaler : scalers) {
        convert_to_srgb(scaler.result, source.profile);
        pictures.push_back(make_upright(std::move(scaler.result), orientation));
    }
    return pictures;
}

}  // namespace

std::vector<Picture> read(std::string_view file, const CutSelector& selector, const ReadOptions& options) {
    const auto source = base::or_fail("Picture cannot be decoded", [&] { return open_source(file); });
    check_size(source->full_size, options);
    const std::vector<Cut> cuts = selector(Orientation{source->orientation}.size(source->full_size));
    if (cuts.empty()) return {};
    for (const Cut& cut : cuts)
        check_memory(cut.size, options);
    return base::or_fail("Picture is too large or invalid", [&] {
        constexpr std::uint64_t bytes_per_pixel = 6;  // maximum, for JPEGs with several scans
        const std::uint64_t pixels =
            std::uint64_t(source->full_size.width) * std::uint64_t(source->full_size.height);
        const MemoryReservation reservation{file.size() +
                                            (source->is_fully_buffered ? pixels * bytes_per_pixel : 0)};
        return scale_cuts(*source, cuts, options);
    });
}

}  // namespace pictures

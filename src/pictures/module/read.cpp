#include <algorithm>

#include "base/failure.h"
#include "pictures/module/colours.h"
#include "pictures/module/functions.h"
#include "pictures/module/scaler.h"
#include "pictures/module/source.h"
#include "pictures/module/turn.h"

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
        : turned(exif >= 5),
          from_right(exif == 2 || exif == 3 || exif == 7 || exif == 8),
          from_bottom(exif == 3 || exif == 4 || exif == 6 || exif == 7) {}

    Size size(Size other) const { return turned ? Size{other.height, other.width} : other; }

    bool turned;
    bool from_right;
    bool from_bottom;
};

Picture upright(Picture picture, const Orientation& orientation) {
    if (!orientation.turned && !orientation.from_right && !orientation.from_bottom) return picture;
    Picture result{orientation.size(picture.size), picture.channels};
    Byte* into = result.pixels.data();
    for (int y = 0; y < result.size.height; ++y) {
        for (int x = 0; x < result.size.width; ++x) {
            int from_x = orientation.turned ? y : x;
            int from_y = orientation.turned ? x : y;
            if (orientation.from_right) from_x = picture.size.width - 1 - from_x;
            if (orientation.from_bottom) from_y = picture.size.height - 1 - from_y;
            into = std::copy_n(picture.at(from_x, from_y), picture.channels, into);
        }
    }
    return result;
}

void check_memory(Size size, const Reading& reading) {
    if (std::uint64_t(size.width) * std::uint64_t(size.height) * 3 > reading.most_bytes)
        throw Failure{"Picture is too large or invalid", too_large};
}

void check_size(Size photo, const Reading& reading) {
    if (photo.width <= 0 || photo.height <= 0) throw Failure{"Picture is empty"};
    if (std::max(photo.width, photo.height) > reading.longest_side)
        throw Failure{"Picture is too large or invalid", too_large};
    check_memory(photo, reading);
}

// Converts the cut to the rows of the source, which may have a reduced size.
Scaler scaler_for(Cut cut, const Source& source, const Orientation& orientation, const Reading& reading) {
    if (orientation.turned) std::swap(cut.left, cut.top);
    cut.part = orientation.size(cut.part);
    if (orientation.from_right) cut.left = source.full.width - cut.left - cut.part.width;
    if (orientation.from_bottom) cut.top = source.full.height - cut.top - cut.part.height;
    const double across = double(source.size.width) / source.full.width;
    const double down = double(source.size.height) / source.full.height;
    return {{cut.left * across, cut.part.width * across},
            {cut.top * down, cut.part.height * down},
            orientation.size(cut.size),
            reading.channels,
            reading.filter};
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
void convert_row(const Byte* row, const Source& source, int wanted, std::vector<float>& into) {
    float* value = into.data();
    for (int x = 0; x < source.size.width; ++x, row += source.channels) {
        if (source.channels == 1) {
            *value++ = row[0];
            continue;
        }
        const float opacity = source.channels == 4 ? float(row[3]) / 255 : 1;
        const float below = wanted == 4 ? 0 : 255 * (1 - opacity);
        const float red = float(row[0]) * opacity + below;
        const float green = float(row[1]) * opacity + below;
        const float blue = float(row[2]) * opacity + below;
        if (wanted == 1) {
            *value++ = 0.299F * red + 0.587F * green + 0.114F * blue;
            continue;
        }
        *value++ = red;
        *value++ = green;
        *value++ = blue;
        *value++ = 255 * opacity;
    }
}

std::vector<Picture> make(Source& source, const std::vector<Cut>& cuts, const Reading& reading) {
    const Orientation orientation{source.orientation};
    source.start({.grey = reading.channels == 1,
                  .opacity = !reading.hidden_colours,
                  .scale = reading.every_pixel ? 1 : largest_scale(cuts)});
    std::vector<Scaler> scalers;
    for (const Cut& cut : cuts)
        scalers.push_back(scaler_for(cut, source, orientation, reading));

    std::vector<float> row(std::size_t(source.size.width) * numbers_a_pixel(reading.channels));
    for (int y = 0; y < source.size.height; ++y) {
        convert_row(source.next_row(), source, reading.channels, row);
        for (Scaler& scaler : scalers)
            scaler.add_row(row.data());
    }

    std::vector<Picture> pictures;
    for (Scaler& scaler : scalers) {
        turn_into_srgb(scaler.result, source.profile);
        pictures.push_back(upright(std::move(scaler.result), orientation));
    }
    return pictures;
}

}  // namespace

std::vector<Picture> read(std::string_view file, const Choice& choice, const Reading& reading) {
    const auto source = base::or_say("Picture cannot be decoded", [&] { return open_source(file); });
    check_size(source->full, reading);
    const std::vector<Cut> cuts = choice(Orientation{source->orientation}.size(source->full));
    if (cuts.empty()) return {};
    for (const Cut& cut : cuts)
        check_memory(cut.size, reading);
    return base::or_say("Picture is too large or invalid", [&] {
        constexpr std::uint64_t bytes_a_pixel = 6;  // maximum, for JPEGs with several scans
        const std::uint64_t pixels = std::uint64_t(source->full.width) * std::uint64_t(source->full.height);
        const Turn turn{file.size() + (source->held_whole ? pixels * bytes_a_pixel : 0)};
        return make(*source, cuts, reading);
    });
}

}  // namespace pictures

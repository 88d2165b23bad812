#include "pictures/edit.h"

#include <algorithm>
#include <cmath>
#include <fcntl.h>

#include "base/failure.h"
#include "base/files.h"

namespace pictures {

namespace {

namespace fs = std::filesystem;

constexpr int crop_quality = 90;
constexpr int quality = 75;

void save_crop(const fs::path& file, const Picture& picture) {
    const base::Descriptor output{::open(file.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600)};
    if (!output) throw Failure{"Cannot create picture output"};
    base::or_fail("Cannot write edited picture",
                  [&] { base::write_all(output.get(), module().write_jpeg(picture, crop_quality)); });
}

void save(const fs::path& file, const Picture& picture) {
    base::or_fail("Cannot save the picture",
                  [&] { base::write_file(file, module().write_jpeg(picture, quality)); });
}

Cut whole_photo(Size photo) {
    return {0, 0, photo, photo};
}

Size logo_size(Size logo, int picture_width, unsigned percent) {
    const int width = std::max(16, picture_width * static_cast<int>(std::clamp(percent, 5U, 40U)) / 100);
    return {width, std::max(1, static_cast<int>(std::lround(double(width) * logo.height / logo.width)))};
}

struct Corner {
    int left;
    int top;
};

Corner logo_corner(Size picture, Size logo, std::string_view position) {
    const int margin = picture.width / 25;
    const int right = picture.width - logo.width - margin;
    const int bottom = picture.height - logo.height - margin;
    if (position == "center") return {(picture.width - logo.width) / 2, (picture.height - logo.height) / 2};
    if (position == "top-left") return {margin, margin};
    if (position == "top-right") return {right, margin};
    if (position == "bottom-left") return {margin, bottom};
    return {right, bottom};
}

// Blends the logo onto the picture. Parts outside the picture are cut off.
void overlay(Picture& picture, const Picture& logo, Corner corner) {
    for (int y = std::max(0, -corner.top); y < std::min(logo.size.height, picture.size.height - corner.top);
         ++y) {
        for (int x = std::max(0, -corner.left);
             x < std::min(logo.size.width, picture.size.width - corner.left); ++x) {
            const Byte* const above = logo.at(x, y);
            Byte* const below = picture.at(corner.left + x, corner.top + y);
            for (int i = 0; i < 3; ++i)
                below[i] = static_cast<Byte>((above[i] * above[3] + below[i] * (255 - above[3]) + 127) / 255);
        }
    }
}

}  // namespace

Size picture_format_size(std::string_view name) {
    if (name == "portrait") return {1080, 1920};
    if (name == "square") return {1080, 1080};
    if (name == "feed") return {1080, 1350};
    if (name == "landscape") return {1920, 1080};
    throw Failure{"Choose portrait (9:16), square (1:1), feed (4:5) or landscape (16:9)"};
}

Color parse_hex_color(std::string_view text) {
    constexpr std::string_view digits = "0123456789abcdef";
    int values[6] = {};
    bool valid = text.size() == 7 && text[0] == '#';
    for (std::size_t i = 0; valid && i < 6; ++i) {
        const char digit = text[i + 1];
        const std::size_t value = digits.find(digit >= 'A' && digit <= 'F' ? char(digit + 32) : digit);
        valid = value != std::string_view::npos;
        values[i] = static_cast<int>(value);
    }
    if (!valid) throw Failure{"Use a colour like #ffffff"};
    const auto pair = [&](int first) { return static_cast<Byte>(values[first] * 16 + values[first + 1]); };
    return {pair(0), pair(2), pair(4)};
}

void crop_picture(const fs::path& source, const fs::path& output, Size size, Focus focus) {
    crop_picture(source, {{output, size}}, focus);
}

void crop_picture(const fs::path& source, const std::vector<Output>& outputs, Focus focus) {
    const auto choose = [&](Size photo) {
        std::vector<Cut> cuts;
        for (const Output& output : outputs)
            cuts.push_back(fill(photo, output.size, focus));
        return cuts;
    };
    const std::vector<Picture> pictures = read_photo(source, choose);
    for (std::size_t i = 0; i < outputs.size(); ++i)
        save_crop(outputs[i].file, pictures[i]);
}

void cut_carousel(const fs::path& source, const std::vector<fs::path>& slides, Size slide, Focus focus) {
    const auto choose = [&](Size photo) {
        return std::vector{fill(photo, {slide.width * static_cast<int>(slides.size()), slide.height}, focus)};
    };
    const Picture wide = std::move(read_photo(source, choose).front());
    Picture part{slide};
    for (std::size_t i = 0; i < slides.size(); ++i) {
        for (int y = 0; y < slide.height; ++y)
            std::copy_n(wide.at(static_cast<int>(i) * slide.width, y), slide.width * 3, part.at(0, y));
        base::or_fail("Cannot save a carousel slide", [&] { save_crop(slides[i], part); });
    }
}

void add_logo(const fs::path& picture, const fs::path& logo, std::string_view position, unsigned size) {
    Picture below = base::or_fail("Cannot read the picture for the logo",
                                  [&] { return open_picture(picture, whole_photo); });
    const Picture logo_picture = base::or_fail("Cannot read the logo", [&] {
        const auto choose = [&](Size photo) {
            return Cut{0, 0, photo, logo_size(photo, below.size.width, size)};
        };
        return open_picture(logo, choose, {.filter = Filter::lanczos, .channels = 4});
    });
    overlay(below, logo_picture, logo_corner(below.size, logo_picture.size, position));
    save(picture, below);
}

void write_gradient_backdrop(const fs::path& output, Size size, Color first, Color second) {
    Picture picture{size};
    const auto blend = [](Byte from, Byte to, float share) {
        return static_cast<Byte>(std::lround(float(from) + float(to - from) * share));
    };
    for (int y = 0; y < size.height; ++y) {
        Byte* into = picture.at(0, y);
        for (int x = 0; x < size.width; ++x) {
            const float share = float(x + y) / float(size.width + size.height);
            *into++ = blend(first.red, second.red, share);
            *into++ = blend(first.green, second.green, share);
            *into++ = blend(first.blue, second.blue, share);
        }
    }
    save(output, picture);
}

}  // namespace pictures

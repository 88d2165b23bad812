#pragma once

#include <filesystem>
#include <string_view>
#include <vector>

#include "pictures/photo.h"

// Pictures for posts: cropped to the format of a network, with a logo, or generated. All are JPEGs.
namespace pictures {

// Returns the size of "portrait", "square", "feed" or "landscape".
Size picture_format_size(std::string_view name);

// Parses "#rrggbb".
Color parse_hex_color(std::string_view text);

void crop_picture(const std::filesystem::path& source, const std::filesystem::path& output, Size size,
                  Focus focus = {});

// One of several formats of a photo, which is read once for all of them.
struct Output {
    std::filesystem::path file;
    Size size;
};
void crop_picture(const std::filesystem::path& source, const std::vector<Output>& outputs, Focus focus = {});

// Cuts one wide picture into slides that continue each other.
void cut_carousel(const std::filesystem::path& source, const std::vector<std::filesystem::path>& slides,
                  Size slide, Focus focus = {});

// Adds the logo to the picture file. `size` is the logo's width in percent of the picture's.
void add_logo(const std::filesystem::path& picture, const std::filesystem::path& logo,
              std::string_view position, unsigned size);

void write_gradient_backdrop(const std::filesystem::path& output, Size size, Color first, Color second);

}  // namespace pictures

#pragma once

#include <filesystem>
#include <string_view>
#include <vector>

#include "pictures/photo.h"

// Pictures for posts: cut to the shape of a network, with a logo, or painted. All are JPEGs.
namespace pictures {

// Of "portrait", "square", "feed" and "landscape".
Size picture_format_size(std::string_view name);

// Of "#rrggbb".
Colour parse_hex_colour(std::string_view text);

void crop_picture(const std::filesystem::path& source, const std::filesystem::path& output, Size size,
                  Focus focus = {});

// Several formats of one photo, which is read once.
struct Output {
    std::filesystem::path file;
    Size size;
};
void crop_picture(const std::filesystem::path& source, const std::vector<Output>& outputs, Focus focus = {});

// One wide picture, cut into slides that continue each other.
void cut_carousel(const std::filesystem::path& source, const std::vector<std::filesystem::path>& slides,
                  Size slide, Focus focus = {});

// Stamps the logo onto the picture, which is replaced. The size is in per cent of its width.
void add_logo(const std::filesystem::path& picture, const std::filesystem::path& logo,
              std::string_view position, unsigned size);

void write_gradient_backdrop(const std::filesystem::path& output, Size size, Colour first, Colour second);

}  // namespace pictures

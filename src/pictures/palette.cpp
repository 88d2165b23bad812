#include "pictures/palette.h"

#include <algorithm>
#include <cstdlib>
#include <fmt/format.h>

#include "base/failure.h"
#include "pictures/photo.h"

namespace pictures {

namespace {

constexpr std::size_t max_colors = 4;
constexpr int max_color_distance = 59;

// Sums of the color values of similar pixels.
struct Group {
    int count = 0;
    int red = 0;
    int green = 0;
    int blue = 0;

    Color color() const {
        return {static_cast<Byte>(red / count), static_cast<Byte>(green / count),
                static_cast<Byte>(blue / count)};
    }
};

std::vector<Group> group_colors(const Picture& picture) {
    constexpr std::size_t step = 43;
    std::vector<Group> groups(6 * 6 * 6);
    for (const Byte* pixel = picture.pixels.data(); pixel < picture.pixels.data() + picture.pixels.size();
         pixel += 3) {
        Group& group = groups[pixel[0] / step * 36 + pixel[1] / step * 6 + pixel[2] / step];
        ++group.count;
        group.red += pixel[0];
        group.green += pixel[1];
        group.blue += pixel[2];
    }
    std::erase_if(groups, [](const Group& group) { return group.count == 0; });
    std::ranges::stable_sort(groups, std::greater{}, &Group::count);
    return groups;
}

bool are_similar(const Color& a, const Color& b) {
    return std::abs(a.red - b.red) + std::abs(a.green - b.green) + std::abs(a.blue - b.blue) <=
           max_color_distance;
}

}  // namespace

std::vector<std::string> picture_palette(const std::filesystem::path& path) {
    std::vector<Color> colors;
    try {
        constexpr Size small{48, 48};
        const ReadOptions options{.filter = Filter::average};
        const auto whole = [&](Size photo) { return fit(photo, small); };
        for (const Group& group : group_colors(open_picture(path, whole, options))) {
            const Color color = group.color();
            const auto is_similar = [&](const Color& taken) { return are_similar(taken, color); };
            if (colors.size() < max_colors && std::ranges::none_of(colors, is_similar))
                colors.push_back(color);
        }
    } catch (const Failure&) {
        return {};
    }
    std::vector<std::string> texts;
    for (const auto& [red, green, blue] : colors)
        texts.push_back(fmt::format("#{:02x}{:02x}{:02x}", red, green, blue));
    return texts;
}

}  // namespace pictures

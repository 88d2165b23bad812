#include "pictures/palette.h"

#include <algorithm>
#include <cstdlib>
#include <fmt/format.h>

#include "base/failure.h"
#include "pictures/photo.h"

namespace pictures {

namespace {

constexpr std::size_t most_colours = 4;
constexpr int colours_alike = 59;

// Sums of the color values of similar pixels.
struct Group {
    int count = 0;
    int red = 0;
    int green = 0;
    int blue = 0;

    Colour colour() const {
        return {static_cast<Byte>(red / count), static_cast<Byte>(green / count),
                static_cast<Byte>(blue / count)};
    }
};

std::vector<Group> groups_of(const Picture& picture) {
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

bool alike(const Colour& a, const Colour& b) {
    return std::abs(a.red - b.red) + std::abs(a.green - b.green) + std::abs(a.blue - b.blue) <= colours_alike;
}

}  // namespace

std::vector<std::string> picture_palette(const std::filesystem::path& path) {
    std::vector<Colour> colours;
    try {
        constexpr Size small{48, 48};
        const Reading reading{.filter = Filter::average};
        const auto whole = [&](Size photo) { return fit(photo, small); };
        for (const Group& group : groups_of(open_picture(path, whole, reading))) {
            const Colour colour = group.colour();
            const auto like_it = [&](const Colour& taken) { return alike(taken, colour); };
            if (colours.size() < most_colours && std::ranges::none_of(colours, like_it))
                colours.push_back(colour);
        }
    } catch (const Failure&) {
        return {};
    }
    std::vector<std::string> texts;
    for (const auto& [red, green, blue] : colours)
        texts.push_back(fmt::format("#{:02x}{:02x}{:02x}", red, green, blue));
    return texts;
}

}  // namespace pictures

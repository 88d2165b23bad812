#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace pictures {

// Limits that another service sets for pictures; 0: no limit.
struct Bounds {
    std::uint64_t bytes = 0;
    std::uint64_t pixels = 0;
    double tallest = 0;  // height / width
    double widest = 0;   // width / height
};

// Returns the photo as a JPEG within the limits. Cuts off edges to get a valid shape, keeping the middle, and
// scales it down as little as possible. nullopt if the photo is already within the limits or can't be read.
std::optional<std::string> fit_to_bounds(std::string_view file, const Bounds& bounds);

}  // namespace pictures

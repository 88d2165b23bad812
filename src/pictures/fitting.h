#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace pictures {

// What somebody else takes; 0: any.
struct Bounds {
    std::uint64_t bytes = 0;
    std::uint64_t pixels = 0;
    double tallest = 0;  // height by width
    double widest = 0;   // width by height
};

// The photo as a JPEG that keeps to them: of another shape its middle is kept, and it is made smaller as
// little as possible. Nothing for one that keeps to them already, or that can't be read.
std::optional<std::string> make_fit(std::string_view file, const Bounds& bounds);

}  // namespace pictures

#pragma once

#include <string_view>

#include "pictures/picture.h"

namespace pictures {

// Converts the colors to sRGB according to the picture's ICC profile. Otherwise photos from cameras and
// phones may look pale or garish. A profile that can't be read changes nothing.
void convert_to_srgb(Picture& picture, std::string_view profile);

}  // namespace pictures

#pragma once

#include <string_view>

#include "pictures/picture.h"

namespace pictures {

// Cameras and phones may describe what their colours mean; without that description they would look pale or
// garish. A profile that can't be read changes nothing.
void turn_into_srgb(Picture& picture, std::string_view profile);

}  // namespace pictures

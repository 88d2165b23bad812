#pragma once

#include <filesystem>

#include "pictures/picture.h"

namespace pictures {

// Fills the plain background behind a product with one color and increases the product's contrast.
// `tolerance` is how far the background's colors may be from their median. Returns the background's share of
// the picture in percent. Fails if the background isn't plain enough.
double clean_picture_background(const std::filesystem::path& source, const std::filesystem::path& output,
                                Color background, double tolerance);

}  // namespace pictures

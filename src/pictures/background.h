#pragma once

#include <filesystem>

#include "pictures/picture.h"

namespace pictures {

// Paints the plain wall behind a product in one colour and brings the product's own contrast out. The
// tolerance says how far the wall's colours may lie apart. Returns the wall's share of the picture in per
// cent; fails when the wall is not plain enough.
double clean_picture_background(const std::filesystem::path& source, const std::filesystem::path& output,
                                Colour background, double tolerance);

}  // namespace pictures

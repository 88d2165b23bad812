#pragma once

#include "pictures/photo.h"

// The functions in the module's table, documented in photo.h.
namespace pictures {

std::vector<Picture> read(std::string_view file, const CutSelector& selector, const ReadOptions& options);
std::string write_jpeg(const Picture& picture, int quality);

}  // namespace pictures

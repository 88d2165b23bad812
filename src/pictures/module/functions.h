#pragma once

#include "pictures/photo.h"

// What the module's table offers; photo.h tells what each does.
namespace pictures {

std::vector<Picture> read(std::string_view file, const Choice& choice, const Reading& reading);
std::string write_jpeg(const Picture& picture, int quality);

}  // namespace pictures

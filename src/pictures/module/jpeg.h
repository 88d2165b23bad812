#pragma once

#include <cstdio>
#include <jerror.h>
#include <jpeglib.h>

namespace pictures {

// Makes libjpeg report errors as exceptions.
void install_error_handlers(jpeg_error_mgr& errors);

}  // namespace pictures

#pragma once

#include <cstdio>
#include <jerror.h>
#include <jpeglib.h>

namespace pictures {

// Failures of libjpeg come as exceptions.
void install_errors(jpeg_error_mgr& errors);

}  // namespace pictures

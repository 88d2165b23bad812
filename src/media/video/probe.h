#pragma once

#include <string>
#include <string_view>

#include "pictures/picture.h"

namespace media {

struct VideoProbe {
    double duration_seconds = 0;
    bool has_audio = false;  // also false if the engine doesn't know the codec
    pictures::Size size;     // as stored, before any rotation
    std::string colors;      // filter that converts them to those of rendered videos
};

// Reads the engine's report on a file. The file's own metadata can't pass for a part of the report.
VideoProbe parse_probe(std::string_view report);

}  // namespace media

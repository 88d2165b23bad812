#pragma once

#include <string>
#include <string_view>

#include "pictures/picture.h"

namespace media {

struct VideoProbe {
    double duration_seconds = 0;
    bool has_audio = false;  // of a kind that the engine knows
    pictures::Size size;     // as it is stored, which may be lying on its side
    std::string colours;     // the filter that brings them to those that every video is written with
};

// Reads the engine's report on a file, whatever stands in the file itself.
VideoProbe read_probe(std::string_view report);

}  // namespace media

#pragma once

#include "media/video/pipeline.h"

namespace media {

// What a list shows of a video.
struct VideoLook {
    double seconds = 0;
    std::string picture;  // a JPEG of one of its first moments
};
VideoLook look_at_video(const MediaWork& work, const std::filesystem::path& video, int longest_side);

}  // namespace media

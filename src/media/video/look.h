#pragma once

#include "media/video/pipeline.h"

namespace media {

// Preview of a video for lists.
struct VideoLook {
    double seconds = 0;
    std::string picture;  // JPEG of a frame near the beginning
};
VideoLook look_at_video(const MediaWork& work, const std::filesystem::path& video, int longest_side);

}  // namespace media

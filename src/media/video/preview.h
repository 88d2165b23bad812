#pragma once

#include "media/video/pipeline.h"

namespace media {

// Preview of a video for lists.
struct VideoPreview {
    double seconds = 0;
    std::string picture;  // JPEG of a frame near the beginning
};
VideoPreview preview_video(const MediaWork& work, const std::filesystem::path& video, int longest_side);

}  // namespace media

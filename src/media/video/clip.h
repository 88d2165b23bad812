#pragma once

#include "media/video/options.h"
#include "media/video/studio.h"

namespace media {

// Renders a part of one clip to `target`, without silences and with captions if the options ask for it.
// Returns the same data as run_video_pipeline().
Json cut_clip(MediaWork& work, Studio& studio, const std::filesystem::path& clip, pictures::Size size,
              const Json& options, const VideoEditOptions& edit, const std::filesystem::path& target);

}  // namespace media

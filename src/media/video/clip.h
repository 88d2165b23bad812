#pragma once

#include "media/video/engine_session.h"
#include "media/video/options.h"

namespace media {

// Renders a part of one clip to `target`, without silences and with captions if the options ask for it.
// Returns the same data as run_video_pipeline().
Json cut_clip(MediaWork& work, EngineSession& engine, const std::filesystem::path& clip, pictures::Size size,
              const Json& options, const VideoEditOptions& edit, const std::filesystem::path& target);

}  // namespace media

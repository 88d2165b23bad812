#pragma once

#include "media/video/options.h"
#include "media/video/studio.h"

namespace media {

// A part of one clip, without its silences and with what is said in it, as the options ask. Gives what is
// worth telling about it.
Json cut_clip(MediaWork& work, Studio& studio, const std::filesystem::path& clip, pictures::Size size,
              const Json& options, const VideoEditOptions& edit, const std::filesystem::path& target);

}  // namespace media

#include "media/video/preview.h"

#include <algorithm>
#include <fmt/format.h>

#include "base/files.h"
#include "media/video/engine_session.h"
#include "media/video/filters.h"

namespace media {

VideoPreview preview_video(const MediaWork& work, const std::filesystem::path& video, int longest_side) {
    EngineSession engine{work};
    const std::string copy = engine.prepare_video_copy(video, "look");
    const VideoProbe probe = engine.probe_video(copy);
    // The first frame is often black.
    const double time = std::min(1.0, probe.duration_seconds / 4);
    const std::string size = fmt::format("scale={0}:{0}:force_original_aspect_ratio=decrease", longest_side);
    const std::filesystem::path picture = engine.path("look.jpg");
    engine.render_frame(
        concatenate({{"-ss", format_seconds(time)},
                     media_input_arguments(copy),
                     {"-vf", square_pixels + size + ',' + probe.colors + ',' + video_to_photo_colors}}),
        picture, "Cannot read this video");
    return {.seconds = probe.duration_seconds, .picture = base::read_file(picture, 4 << 20)};
}

}  // namespace media

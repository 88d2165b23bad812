#include "media/video/look.h"

#include <algorithm>
#include <fmt/format.h>

#include "base/files.h"
#include "media/video/filters.h"
#include "media/video/studio.h"

namespace media {

VideoLook look_at_video(const MediaWork& work, const std::filesystem::path& video, int longest_side) {
    Studio studio{work};
    const std::string copy = studio.prepare_video_copy(video, "look");
    const VideoProbe probe = studio.probe_video(copy);
    // The first frame is often black.
    const double moment = std::min(1.0, probe.duration_seconds / 4);
    const std::string size = fmt::format("scale={0}:{0}:force_original_aspect_ratio=decrease", longest_side);
    const std::filesystem::path picture = studio.place("look.jpg");
    studio.draw(joined({{"-ss", write_seconds(moment)},
                        media_input_arguments(copy),
                        {"-vf", square_pixels + size + ',' + probe.colours + ',' + picture_colours}}),
                picture, "Cannot read this video");
    return {.seconds = probe.duration_seconds, .picture = base::read_file(picture, 4 << 20)};
}

}  // namespace media

#include "media/video/filters.h"

#include <fmt/core.h>

namespace media {

std::string format_seconds(double seconds) {
    return fmt::format("{:.3f}", seconds);
}

std::string build_frame_fit_filter(const FrameFit& fit, const std::string& label) {
    const auto [width, height] = fit.size;
    const std::string cover =
        fmt::format("scale={0}:{1}:force_original_aspect_ratio=increase,crop={0}:{1}", width, height);
    // `fps` comes first, so that frames which it drops from slow-motion clips aren't scaled.
    if (!fit.is_blurred)
        return fmt::format("fps={5},{0}:(iw-{1})*{2:.4f}:(ih-{3})*{4:.4f},setsar=1", cover, width,
                           fit.focus_x, height, fit.focus_y, frames_per_second);
    return fmt::format(
        "fps={4},split[bg{0}][fg{0}];[bg{0}]{1},boxblur=24:2[bgb{0}];"
        "[fg{0}]scale={2}:{3}:force_original_aspect_ratio=decrease[fgs{0}];"
        "[bgb{0}][fgs{0}]overlay=(W-w)/2:(H-h)/2,setsar=1",
        label, cover, width, height, frames_per_second);
}

std::string build_overlay_enable_expression(const TimeSpan& span) {
    return fmt::format(":enable='gte(t,{:.6f})*lt(t,{:.6f})'", span.start, span.end);
}

}  // namespace media

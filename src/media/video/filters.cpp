#include "media/video/filters.h"

#include <algorithm>
#include <charconv>
#include <fmt/core.h>

#include "base/text.h"

namespace media {

namespace {

// Whether its shorter side, of "…, 1920x1080 [SAR 1:1 DAR 16:9], …", has 720 pixels.
bool is_large(std::string_view stream) {
    for (const std::string_view part : base::words(stream)) {
        int width = 0;
        int height = 0;
        const auto [sign, error] = std::from_chars(part.begin(), part.end(), width);
        if (error != std::errc{} || sign == part.end() || *sign != 'x' || width == 0) continue;
        std::from_chars(sign + 1, part.end(), height);
        return std::min(width, height) >= 720;
    }
    return false;
}

}  // namespace

std::string write_seconds(double seconds) {
    return fmt::format("{:.3f}", seconds);
}

std::string build_frame_fit_filter(const FrameFit& fit, const std::string& mark) {
    const auto [width, height] = fit.size;
    const std::string cover =
        fmt::format("scale={0}:{1}:force_original_aspect_ratio=increase,crop={0}:{1}", width, height);
    const std::string even = fmt::format("setsar=1,fps={}", frames_per_second);
    if (!fit.is_blurred)
        return fmt::format("{0}:(iw-{1})*{2:.4f}:(ih-{3})*{4:.4f},{5}", cover, width, fit.focus_x, height,
                           fit.focus_y, even);
    return fmt::format(
        "split[bg{0}][fg{0}];[bg{0}]{1},boxblur=24:2[bgb{0}];"
        "[fg{0}]scale={2}:{3}:force_original_aspect_ratio=decrease[fgs{0}];"
        "[bgb{0}][fgs{0}]overlay=(W-w)/2:(H-h)/2,{4}",
        mark, cover, width, height, even);
}

std::string build_overlay_enable_expression(const TimeSpan& span) {
    return fmt::format(":enable='gte(t,{:.6f})*lt(t,{:.6f})'", span.start, span.end);
}

std::string build_colour_filter(std::string_view stream) {
    const auto names = [&](std::string_view word) { return stream.find(word) != stream.npos; };
    if (names("arib-std-b67") || names("smpte2084")) return "zscale=p=bt709:t=bt709:m=bt709:r=tv:npl=203";
    // Where nothing is said, large videos have the newer colours, as everybody assumes.
    const bool is_told = names("bt470bg") || names("smpte170m") || names("bt2020") || names("smpte240m");
    if (!is_told && !names("(pc") && (names("bt709") || is_large(stream))) return "null";
    return photo_colours;
}

}  // namespace media

#pragma once

#include <string>

#include "media/video/pipeline.h"

// Building blocks for the engine's filter graphs.
namespace media {

inline constexpr int frames_per_second = 30;

// A part of a video, in seconds.
struct TimeSpan {
    double start = 0;
    double end = 0;
};

// Formats seconds with three decimals.
std::string format_seconds(double seconds);

// Converts clips with non-square pixels, such as those of camcorders and DVDs. Must come before any filter
// that depends on the aspect ratio.
inline constexpr const char* square_pixels = "scale=trunc(iw*sar/2+0.5)*2:ih,setsar=1,";

// How to fit a clip into the frame. In a graph with several blurred clips, each needs its own `label`.
struct FrameFit {
    pictures::Size size;
    bool is_blurred = false;  // shows the whole picture over a blurred copy that fills the frame
    double focus_x = 0.5;     // otherwise the clip is cropped around this point
    double focus_y = 0.5;
};
std::string build_frame_fit_filter(const FrameFit& fit, const std::string& label = {});

// Returns the option that enables a filter from the start of the span until just before its end.
std::string build_overlay_enable_expression(const TimeSpan& span);

// Convert the colors of a photo to those of rendered videos, and back.
inline constexpr const char* photo_to_video_colors =
    "scale=in_color_matrix=bt601:in_range=pc:out_color_matrix=bt709:out_range=tv";
inline constexpr const char* video_to_photo_colors =
    "scale=in_color_matrix=bt709:out_color_matrix=bt601:out_range=pc,format=yuvj420p";

}  // namespace media

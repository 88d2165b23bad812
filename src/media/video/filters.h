#pragma once

#include <string>

#include "media/video/pipeline.h"

// What the engine does with a picture, as it wants it written.
namespace media {

inline constexpr int frames_per_second = 30;

// A part of a video, in seconds.
struct TimeSpan {
    double start = 0;
    double end = 0;
};

// Seconds with three digits after the point.
std::string write_seconds(double seconds);

// Camcorders and DVDs have pixels that are no squares. Stands before whatever looks at a clip's shape.
inline constexpr const char* square_pixels = "scale=trunc(iw*sar/2+0.5)*2:ih,setsar=1,";

// Brings a clip to the size of the frame. A graph can hold a blurred one once for each `mark`.
struct FrameFit {
    pictures::Size size;
    bool is_blurred = false;  // shows the whole picture over a blurred copy that fills the frame
    double focus_x = 0.5;     // else the frame is cut out around this point
    double focus_y = 0.5;
};
std::string build_frame_fit_filter(const FrameFit& fit, const std::string& mark = {});

// Shows what another filter draws only from the start until just before the end.
std::string build_overlay_enable_expression(const TimeSpan& span);

// The colours of a photo become those that every video is written with, and the other way round.
inline constexpr const char* photo_colours =
    "scale=in_color_matrix=bt601:in_range=pc:out_color_matrix=bt709:out_range=tv";
inline constexpr const char* picture_colours =
    "scale=in_color_matrix=bt709:out_color_matrix=bt601:out_range=pc,format=yuvj420p";

}  // namespace media

#pragma once

#include <optional>
#include <string>
#include <vector>

#include "media/video/filters.h"
#include "media/video/options.h"

// Joins clips and photos into one video with a single filter graph.
namespace media {

struct JoinSegment {
    double duration = 0;
    std::string picture;                 // filter that fits it into the frame
    std::optional<std::size_t> sound{};  // index of the engine's input with the audio; nullopt: silent
};

// Returns the filter that zooms or pans across a photo, which must be larger than the frame to stay sharp.
std::string build_photo_motion(const std::string& zoom, double duration, pictures::Size size);

// Fails if there are too few or too many segments, or if one is too short for the transition.
void check_segments(const std::vector<JoinSegment>& segments, const VideoEditOptions& options);

// Returns when each segment is visible. The middle of a transition separates two segments.
std::vector<TimeSpan> segment_times(const std::vector<JoinSegment>& segments,
                                    const VideoEditOptions& options);

bool any_has_sound(const std::vector<JoinSegment>& segments);

// Returns the filter graph. It outputs the picture as [vout] and the audio, if any segment has some, as
// [aout]. Input n of the engine must be the picture of segment n.
std::string build_join_graph(const std::vector<JoinSegment>& segments, const VideoEditOptions& options);

}  // namespace media

#pragma once

#include <optional>
#include <string>
#include <vector>

#include "media/video/filters.h"
#include "media/video/options.h"

// Clips and photos one after the other, as one graph for the engine.
namespace media {

struct JoinSegment {
    double duration = 0;
    std::string picture;                 // the filter that brings it to the frame
    std::optional<std::size_t> sound{};  // the number of the engine's input that has it
};

// Moves a photo, which is larger than the frame, so that it stays sharp.
std::string build_photo_motion(const std::string& zoom, double duration, pictures::Size size);

// Fails when a piece is too short for the transition.
void check_segments(const std::vector<JoinSegment>& segments, const VideoEditOptions& options);

// When each is seen. In the middle of a transition one gives way to the next.
std::vector<TimeSpan> times_of(const std::vector<JoinSegment>& segments, const VideoEditOptions& options);

bool have_sound(const std::vector<JoinSegment>& segments);

// Gives the picture as [vout] and the sound, if any has some, as [aout]. The engine's input n is the picture
// of segment n.
std::string build_join_graph(const std::vector<JoinSegment>& segments, const VideoEditOptions& options);

}  // namespace media

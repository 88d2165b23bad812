#pragma once

#include <string>
#include <vector>

#include "media/video/filters.h"
#include "media/video/options.h"

// Clips and photos one after the other, as one graph for the engine.
namespace media {

struct JoinSegment {
    double duration = 0;
    bool is_photo = false;
    bool has_audio = false;
    std::string colours;  // see build_colour_filter()
};

// Fails when a piece is too short for the transition.
void check_segments(const std::vector<JoinSegment>& segments, const VideoEditOptions& options);

// When each is seen. In the middle of a transition one gives way to the next.
std::vector<TimeSpan> times_of(const std::vector<JoinSegment>& segments, const VideoEditOptions& options);

bool have_sound(const std::vector<JoinSegment>& segments);

// Gives the picture as [vout] and the sound, if any has some, as [aout]. Segment n is the engine's input n.
std::string build_join_graph(const std::vector<JoinSegment>& segments, pictures::Size size,
                             const VideoEditOptions& options);

}  // namespace media

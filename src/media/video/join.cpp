#include "media/video/join.h"

#include <algorithm>
#include <cmath>
#include <fmt/format.h>

#include "base/failure.h"

namespace media {

namespace {

constexpr std::size_t max_segments = 12;

std::string build_picture(std::size_t i, const JoinSegment& segment) {
    // The duration must be exact, otherwise audio and picture drift apart. `fps` comes after `setpts`, which
    // makes newer versions of FFmpeg forget the frame rate, and `settb` comes after both.
    return fmt::format(
        "[{0}:v]{1},format=yuv420p,setsar=1,tpad=stop=-1:stop_mode=clone,trim=duration={2},"
        "setpts=PTS-STARTPTS,fps={3},settb=AVTB[v{0}];",
        i, segment.picture, format_seconds(segment.duration), frames_per_second);
}

std::string build_sound(std::size_t i, const JoinSegment& segment) {
    constexpr double fade = 0.03;  // seconds; avoids clicks where the audio is cut
    std::string source = "anullsrc=r=48000:cl=stereo";
    if (segment.sound)
        source = fmt::format(
            "[{0}:a]aresample=48000:async=1:first_pts=0,apad,afade=d={1:.3f},afade=t=out:st={2:.3f}:d={1:."
            "3f}",
            *segment.sound, fade, segment.duration - fade);
    return fmt::format(
        "{1},aformat=sample_fmts=fltp:channel_layouts=stereo,atrim=duration={2},"
        "asetpts=PTS-STARTPTS[a{0}];",
        i, source, format_seconds(segment.duration));
}

std::string build_cuts(std::size_t count, bool has_sound) {
    std::string graph;
    for (std::size_t i = 0; i < count; ++i)
        graph += has_sound ? fmt::format("[v{0}][a{0}]", i) : fmt::format("[v{}]", i);
    return graph +
           fmt::format("concat=n={}:v=1:a={}[vout]{}", count, has_sound ? 1 : 0, has_sound ? "[aout]" : "");
}

std::string build_transitions(const std::vector<JoinSegment>& segments,
                              const VideoEditOptions::Transition& transition, bool has_sound) {
    const std::string duration = format_seconds(transition.duration);
    std::string graph;
    std::string picture = "v0";
    std::string sound = "a0";
    double end = segments.front().duration;
    for (std::size_t i = 1; i < segments.size(); ++i) {
        const bool is_last = i + 1 == segments.size();
        const std::string next_picture = is_last ? "vout" : fmt::format("x{}", i);
        const std::string next_sound = is_last ? "aout" : fmt::format("y{}", i);
        if (i > 1) graph += ';';
        graph +=
            fmt::format("[{}][v{}]xfade=transition={}:duration={}:offset={}[{}]", picture, i, transition.name,
                        duration, format_seconds(end - transition.duration), next_picture);
        if (has_sound)
            graph +=
                fmt::format(";[{}][a{}]acrossfade=d={}:c1=tri:c2=tri[{}]", sound, i, duration, next_sound);
        end += segments[i].duration - transition.duration;
        picture = next_picture;
        sound = next_sound;
    }
    return graph;
}

}  // namespace

std::string build_photo_motion(const std::string& zoom, double duration, pictures::Size size) {
    const long frames = std::max(1L, std::lround(duration * frames_per_second));
    const long steps = frames < 3 ? 2 : frames;
    std::string factor = fmt::format("min(1.0+0.15*on/{},1.15)", steps);
    std::string left = "iw/2-(iw/zoom/2)";
    if (zoom == "out") factor = fmt::format("max(1.15-0.15*on/{},1.0)", steps);
    if (zoom.starts_with("pan-")) {
        factor = "1.12";
        left = zoom == "pan-left" ? fmt::format("(iw-iw/zoom)*(1-on/{})", steps)
                                  : fmt::format("(iw-iw/zoom)*on/{}", steps);
    }
    return fmt::format("zoompan=z='{}':x='{}':y='ih/2-(ih/zoom/2)':d={}:s={}x{}:fps={}", factor, left, frames,
                       size.width, size.height, frames_per_second);
}

void check_segments(const std::vector<JoinSegment>& segments, const VideoEditOptions& options) {
    if (segments.empty() || segments.size() > max_segments) throw Failure{"Choose 1–12 clips or photos"};
    const auto is_long_enough = [&](const JoinSegment& segment) {
        return segment.duration >= 2 * options.transition->duration + 0.1;
    };
    if (options.transition && !std::ranges::all_of(segments, is_long_enough))
        throw Failure{"Each clip or photo must be longer than twice the transition"};
}

std::vector<TimeSpan> segment_times(const std::vector<JoinSegment>& segments,
                                    const VideoEditOptions& options) {
    const double overlap = options.transition ? options.transition->duration : 0;
    std::vector<TimeSpan> times;
    double start = 0;  // of the next segment
    for (const JoinSegment& segment : segments) {
        const bool is_first = times.empty();
        const bool is_last = &segment == &segments.back();
        const double length = segment.duration - (is_first ? 0 : overlap / 2) - (is_last ? 0 : overlap / 2);
        times.push_back({start, start + length});
        start += length;
    }
    return times;
}

bool any_has_sound(const std::vector<JoinSegment>& segments) {
    return std::ranges::any_of(segments,
                               [](const JoinSegment& segment) { return segment.sound.has_value(); });
}

std::string build_join_graph(const std::vector<JoinSegment>& segments, const VideoEditOptions& options) {
    const bool has_sound = any_has_sound(segments);
    std::string graph;
    for (std::size_t i = 0; i < segments.size(); ++i) {
        graph += build_picture(i, segments[i]);
        if (has_sound) graph += build_sound(i, segments[i]);
    }
    if (options.transition && segments.size() > 1)
        return graph + build_transitions(segments, *options.transition, has_sound);
    return graph + build_cuts(segments.size(), has_sound);
}

}  // namespace media

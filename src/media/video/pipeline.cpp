#include "media/video/pipeline.h"

#include <algorithm>
#include <cmath>

#include "base/failure.h"
#include "media/video/clip.h"
#include "media/video/join.h"
#include "media/video/options.h"
#include "media/video/studio.h"
#include "media/video/titles.h"
#include "pictures/edit.h"

namespace media {

namespace {

namespace fs = std::filesystem;

constexpr double longest_video = 180;
constexpr double latest_cover = 10'800;

bool is_photo(const MediaSource& source) {
    return source.is_photo;
}

void check_sources(const MediaWork& work, const std::vector<MediaSource>& sources,
                   const VideoEditOptions& options) {
    const bool is_one_video = sources.size() == 1 && !sources.front().is_photo;
    if (options.trim_silence && !is_one_video)
        throw Failure{"Silence trimming works on one video with sound"};
    if (!options.auto_captions) return;
    if (std::ranges::all_of(sources, is_photo)) throw Failure{"Automatic captions need a video with speech"};
    if (!is_one_video) throw Failure{"Automatic captions work on one video with speech"};
    if (!work.speech.transcribe)
        throw Failure{"Automatic captions need the speech model: turn on dictation in Settings first"};
    if (work.speech.check) work.speech.check();
}

struct Piece {
    JoinSegment segment;
    Arguments input;
};

// Photos that move are drawn from a larger one, which stays sharp.
Piece prepare_photo(Studio& studio, const fs::path& photo, const std::string& name, pictures::Size size,
                    const VideoEditOptions& options) {
    const int scale = options.zoom == "none" ? 1 : 2;
    const std::string slide = name + ".jpg";
    pictures::crop_picture(photo, studio.place(slide), {size.width * scale, size.height * scale});
    return {{options.photo_seconds, true, false, photo_colours}, {"-i", slide}};
}

Piece prepare_clip(Studio& studio, const fs::path& clip, const std::string& name,
                   const VideoEditOptions& options) {
    const std::string copy = studio.prepare_video_copy(clip, name);
    const VideoProbe probe = studio.probe_video(copy);
    const double duration = std::floor(std::min(probe.duration_seconds, options.clip_seconds) * 1000) / 1000;
    return {{duration, false, probe.has_audio, build_colour_filter(probe.video)},
            joined({{"-t", write_seconds(duration)}, media_input_arguments(copy)})};
}

void join_clips_and_photos(Studio& studio, const std::vector<MediaSource>& sources, pictures::Size size,
                           const Json& options, const VideoEditOptions& edit, const fs::path& target) {
    std::vector<JoinSegment> segments;
    Arguments arguments;
    for (const auto& [file, is_photo] : sources) {
        const std::string number = std::to_string(segments.size());
        const Piece piece = is_photo ? prepare_photo(studio, file, "slide-" + number, size, edit)
                                     : prepare_clip(studio, file, "clip-" + number, edit);
        segments.push_back(piece.segment);
        arguments = joined({arguments, piece.input});
    }
    check_segments(segments, edit);

    const std::vector<TimeSpan> times = times_of(segments, edit);
    const double length = read_video_number_option(
        options, "duration", std::clamp(times.back().end, 1.0, longest_video), 1, longest_video);
    const std::string titles = draw_titles(studio, read_slide_captions(options, times), size);
    const std::string graph = build_join_graph(segments, size, edit) + ";[vout]null" + titles + "[vt]";
    arguments = joined({arguments, {"-filter_complex", graph, "-map", "[vt]"}});
    if (have_sound(segments)) arguments = joined({arguments, {"-map", "[aout]"}});
    studio.render(arguments, std::min(length, times.back().end), target);
}

}  // namespace

Json run_video_pipeline(MediaWork& work, const std::vector<MediaSource>& sources, pictures::Size size,
                        const Json& options, const fs::path& target) {
    VideoEditOptions edit = parse_video_edit_options(options);
    check_sources(work, sources, edit);
    Studio studio{work};
    // One clip alone has nothing to join, whatever stands between pieces.
    if (sources.size() == 1 && !sources.front().is_photo)
        return cut_clip(work, studio, sources.front().file, size, options, edit, target);
    // Photos that neither move nor blend share the length that is wanted.
    if (std::ranges::all_of(sources, is_photo) && edit.zoom == "none" && !edit.transition)
        edit.photo_seconds = read_video_number_option(options, "duration", 15, 1, longest_video) /
                             static_cast<double>(sources.size());
    join_clips_and_photos(studio, sources, size, options, edit, target);
    return Json::object();
}

void make_video_cover(MediaWork& work, const fs::path& video, pictures::Size size, const Json& options,
                      const fs::path& target) {
    const Json& wanted = base::member(base::member(options, "cover"), "time");
    const std::optional<double> time =
        wanted.is_number() ? std::optional{wanted.get<double>()} : std::nullopt;
    if (time && !(*time >= 0 && *time <= latest_cover)) throw Failure{"The cover time is outside the video"};
    const VideoEditOptions edit = parse_video_edit_options(options);

    Studio studio{work};
    const std::string copy = studio.prepare_video_copy(video, "cover-source");
    const VideoProbe probe = studio.probe_video(copy);
    Arguments part{"-t", "15"};
    std::string choice = "fps=4,thumbnail=60,";  // the most typical of the first seconds
    if (time) {
        // The very end lies behind the last picture.
        const double last = std::max(0.0, probe.duration_seconds - 0.2);
        part = {"-ss", write_seconds(*time <= probe.duration_seconds ? std::min(*time, last) : *time)};
        choice.clear();
    }
    const std::string fit = build_frame_fit_filter({size, edit.is_blurred, edit.focus_x, edit.focus_y});
    const std::string titles = draw_titles(studio, read_slide_captions(options, {{}}), size);
    studio.draw(joined({part,
                        media_input_arguments(copy),
                        {"-vf", choice + fit + ',' + build_colour_filter(probe.video) + ',' +
                                    picture_colours + titles}}),
                target, "The cover image was not created. Check that the time is inside the video");
}

void caption_photo(MediaWork& work, const fs::path& photo, pictures::Size size, const std::string& title,
                   const fs::path& target) {
    const std::vector<Title> titles = read_slide_captions({{"caption", title}}, {{}});
    Studio studio{work};
    const std::string copy = studio.prepare_video_copy(photo, "caption-source");
    studio.draw(
        {"-protocol_whitelist", "file,pipe", "-i", copy, "-vf", "null" + draw_titles(studio, titles, size)},
        target, "Captioned photo was not created");
}

}  // namespace media

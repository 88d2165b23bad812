#include "media/video/pipeline.h"

#include <algorithm>
#include <cmath>

#include "base/failure.h"
#include "media/video/clip.h"
#include "media/video/engine_session.h"
#include "media/video/join.h"
#include "media/video/options.h"
#include "media/video/titles.h"
#include "pictures/edit.h"

namespace media {

namespace {

namespace fs = std::filesystem;

constexpr double max_duration = 180;
constexpr double max_cover_time = 10'800;
constexpr int max_pixels = 2'500'000;  // per frame of a clip that the engine keeps open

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
    work.speech.check();
}

// Collects the segments and the engine's inputs for joining clips and photos.
class SegmentBuilder {
  public:
    SegmentBuilder(EngineSession& engine, std::size_t count, pictures::Size size,
                   const VideoEditOptions& edit)
        : engine_(engine),
          next_audio_input_(count),
          intermediate_share_(0.5 / static_cast<double>(count)),
          size_(size),
          edit_(edit) {}

    void add(const MediaSource& source) {
        const std::string number = std::to_string(segments_.size());
        if (source.is_photo)
            add_photo(source.file, number);
        else
            add_clip(source.file, number);
    }

    const std::vector<JoinSegment>& segments() const { return segments_; }
    Arguments inputs() const { return concatenate({picture_inputs_, audio_inputs_}); }

  private:
    void add_photo(const fs::path& photo, const std::string& number) {
        const bool is_moving = edit_.zoom != "none";
        const int scale = is_moving ? 2 : 1;
        const std::string slide = "slide-" + number + ".jpg";
        pictures::crop_picture(photo, engine_.path(slide), {size_.width * scale, size_.height * scale},
                               {edit_.focus_x, edit_.focus_y});
        const double duration = edit_.photo_seconds;
        const std::string motion = is_moving ? build_photo_motion(edit_.zoom, duration, size_) + ',' : "";
        segments_.push_back({duration, motion + photo_to_video_colors});
        picture_inputs_ = concatenate({picture_inputs_, {"-i", slide}});
    }

    void add_clip(const fs::path& clip, const std::string& number) {
        std::string copy = engine_.prepare_video_copy(clip, "clip-" + number);
        const VideoProbe probe = probe_clip(copy, clip);
        const double duration =
            std::floor(std::min(probe.duration_seconds, edit_.clip_seconds) * 1000) / 1000;
        const Arguments input_options{"-threads", "2", "-t", format_seconds(duration)};
        const std::string fit =
            build_frame_fit_filter({size_, edit_.is_blurred, edit_.focus_x, edit_.focus_y}, number);
        JoinSegment segment{duration, square_pixels + fit + ',' + probe.colors};
        // Opens the clip again for its audio. Otherwise the engine would buffer all frames on the way to it.
        if (probe.has_audio) {
            segment.sound = next_audio_input_++;
            audio_inputs_ = concatenate({audio_inputs_, input_options, {"-vn"}, media_input_arguments(copy)});
        }
        // The engine buffers many frames of every open clip, so large clips are scaled down first.
        if (probe.size.width * probe.size.height > max_pixels) {
            const std::string small = "small-" + number + ".mp4";
            engine_.render_intermediate(
                concatenate({input_options, media_input_arguments(copy), {"-vf", segment.picture}}), small,
                intermediate_share_);
            segment.picture = "null";
            copy = small;
        }
        picture_inputs_ = concatenate({picture_inputs_, input_options, {"-an"}, media_input_arguments(copy)});
        segments_.push_back(std::move(segment));
    }

    VideoProbe probe_clip(const std::string& copy, const fs::path& clip) {
        try {
            return engine_.probe_video(copy);
        } catch (const Failure& failure) {
            if (engine_.is_stopped()) throw;
            throw pictures::UnreadableFile{failure, clip};
        }
    }

    EngineSession& engine_;
    std::size_t next_audio_input_;  // index of the next audio input; these follow the picture inputs
    const double intermediate_share_;
    const pictures::Size size_;
    const VideoEditOptions& edit_;
    std::vector<JoinSegment> segments_;
    Arguments picture_inputs_;
    Arguments audio_inputs_;
};

void join_clips_and_photos(EngineSession& engine, const std::vector<MediaSource>& sources,
                           pictures::Size size, const Json& options, const VideoEditOptions& edit,
                           const fs::path& target) {
    SegmentBuilder builder{engine, sources.size(), size, edit};
    for (const MediaSource& source : sources)
        builder.add(source);
    const std::vector<JoinSegment>& segments = builder.segments();
    check_segments(segments, edit);

    const std::vector<TimeSpan> times = segment_times(segments, edit);
    const double total_duration = times.back().end;
    const double length = read_video_number_option(
        options, "duration", std::clamp(total_duration, 1.0, max_duration), 1, max_duration);
    const std::string titles = build_title_filters(engine, read_slide_captions(options, times), size);
    const std::string graph = build_join_graph(segments, edit) + ";[vout]null" + titles + "[vt]";
    const Arguments sound = any_has_sound(segments) ? Arguments{"-map", "[aout]"} : Arguments{};
    engine.render(concatenate({builder.inputs(), {"-filter_complex", graph, "-map", "[vt]"}, sound}),
                  std::min(length, total_duration), target);
}

}  // namespace

Json run_video_pipeline(MediaWork& work, const std::vector<MediaSource>& sources, pictures::Size size,
                        const Json& options, const fs::path& target) {
    VideoEditOptions edit = parse_video_edit_options(options);
    check_sources(work, sources, edit);
    EngineSession engine{work};
    // A single clip needs no joining, even if a transition is set.
    if (sources.size() == 1 && !sources.front().is_photo)
        return cut_clip(work, engine, sources.front().file, size, options, edit, target);
    // Without motion and transitions, photos share the requested duration.
    if (std::ranges::all_of(sources, is_photo) && edit.zoom == "none" && !edit.transition)
        edit.photo_seconds = read_video_number_option(options, "duration", 15, 1, max_duration) /
                             static_cast<double>(sources.size());
    join_clips_and_photos(engine, sources, size, options, edit, target);
    return Json::object();
}

void make_video_cover(MediaWork& work, const fs::path& video, pictures::Size size, const Json& options,
                      const fs::path& target) {
    const Json& requested_time = base::member(base::member(options, "cover"), "time");
    const std::optional<double> time =
        requested_time.is_number() ? std::optional{requested_time.get<double>()} : std::nullopt;
    if (time && !(*time >= 0 && *time <= max_cover_time))
        throw Failure{"The cover time is outside the video"};
    const VideoEditOptions edit = parse_video_edit_options(options);

    EngineSession engine{work};
    const std::string copy = engine.prepare_video_copy(video, "cover-source");
    const VideoProbe probe = engine.probe_video(copy);
    Arguments input_options{"-t", "15"};
    std::string frame_filter = "fps=4,thumbnail=60,";  // the most typical frame of the first seconds
    if (time) {
        // There is no frame at the very end, so take one shortly before.
        const double last_frame_time = std::max(0.0, probe.duration_seconds - 0.2);
        input_options = {
            "-ss",
            format_seconds(*time <= probe.duration_seconds ? std::min(*time, last_frame_time) : *time)};
        frame_filter.clear();
    }
    // With a blurred background, the engine outputs a frame only when another one follows.
    frame_filter += "tpad=stop=1:stop_mode=clone,";
    const std::string fit = build_frame_fit_filter({size, edit.is_blurred, edit.focus_x, edit.focus_y});
    const std::string titles = build_title_filters(engine, read_slide_captions(options, {{}}), size);
    engine.render_frame(concatenate({input_options,
                                     media_input_arguments(copy),
                                     {"-vf", frame_filter + square_pixels + fit + ',' + probe.colors + ',' +
                                                 video_to_photo_colors + titles}}),
                        target, "The cover image was not created. Check that the time is inside the video");
}

void caption_photo(MediaWork& work, const fs::path& photo, pictures::Size size, const std::string& title,
                   const fs::path& target) {
    const std::vector<Title> titles = read_slide_captions({{"caption", title}}, {{}});
    EngineSession engine{work};
    const std::string copy = engine.prepare_video_copy(photo, "caption-source");
    engine.render_frame({"-protocol_whitelist", "file,pipe", "-i", copy, "-vf",
                         "null" + build_title_filters(engine, titles, size)},
                        target, "Captioned photo was not created");
}

}  // namespace media

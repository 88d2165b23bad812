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
constexpr int most_pixels = 2'500'000;  // per frame of a clip that the engine keeps open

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
class Joining {
  public:
    Joining(Studio& studio, std::size_t count, pictures::Size size, const VideoEditOptions& edit)
        : studio_(studio),
          next_sound_(count),
          share_of_draft_(0.5 / static_cast<double>(count)),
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
    Arguments inputs() const { return joined({pictures_, sounds_}); }

  private:
    void add_photo(const fs::path& photo, const std::string& number) {
        const bool is_moving = edit_.zoom != "none";
        const int scale = is_moving ? 2 : 1;
        const std::string slide = "slide-" + number + ".jpg";
        pictures::crop_picture(photo, studio_.place(slide), {size_.width * scale, size_.height * scale},
                               {edit_.focus_x, edit_.focus_y});
        const double duration = edit_.photo_seconds;
        const std::string motion = is_moving ? build_photo_motion(edit_.zoom, duration, size_) + ',' : "";
        segments_.push_back({duration, motion + photo_colours});
        pictures_ = joined({pictures_, {"-i", slide}});
    }

    void add_clip(const fs::path& clip, const std::string& number) {
        std::string copy = studio_.prepare_video_copy(clip, "clip-" + number);
        const VideoProbe probe = probe_clip(copy, clip);
        const double duration =
            std::floor(std::min(probe.duration_seconds, edit_.clip_seconds) * 1000) / 1000;
        const Arguments part{"-threads", "2", "-t", write_seconds(duration)};
        const std::string fit =
            build_frame_fit_filter({size_, edit_.is_blurred, edit_.focus_x, edit_.focus_y}, number);
        JoinSegment segment{duration, square_pixels + fit + ',' + probe.colours};
        // Opens the clip again for its audio. Otherwise the engine would buffer all frames on the way to it.
        if (probe.has_audio) {
            segment.sound = next_sound_++;
            sounds_ = joined({sounds_, part, {"-vn"}, media_input_arguments(copy)});
        }
        // The engine buffers many frames of every open clip, so large clips are scaled down first.
        if (probe.size.width * probe.size.height > most_pixels) {
            const std::string small = "small-" + number + ".mp4";
            studio_.draft(joined({part, media_input_arguments(copy), {"-vf", segment.picture}}), small,
                          share_of_draft_);
            segment.picture = "null";
            copy = small;
        }
        pictures_ = joined({pictures_, part, {"-an"}, media_input_arguments(copy)});
        segments_.push_back(std::move(segment));
    }

    VideoProbe probe_clip(const std::string& copy, const fs::path& clip) {
        try {
            return studio_.probe_video(copy);
        } catch (const Failure& failure) {
            if (studio_.is_stopped()) throw;
            throw pictures::UnreadableFile{failure, clip};
        }
    }

    Studio& studio_;
    std::size_t next_sound_;  // index of the next audio input; these follow the picture inputs
    const double share_of_draft_;
    const pictures::Size size_;
    const VideoEditOptions& edit_;
    std::vector<JoinSegment> segments_;
    Arguments pictures_;
    Arguments sounds_;
};

void join_clips_and_photos(Studio& studio, const std::vector<MediaSource>& sources, pictures::Size size,
                           const Json& options, const VideoEditOptions& edit, const fs::path& target) {
    Joining joining{studio, sources.size(), size, edit};
    for (const MediaSource& source : sources)
        joining.add(source);
    const std::vector<JoinSegment>& segments = joining.segments();
    check_segments(segments, edit);

    const std::vector<TimeSpan> times = times_of(segments, edit);
    const double whole = times.back().end;
    const double length = read_video_number_option(options, "duration", std::clamp(whole, 1.0, longest_video),
                                                   1, longest_video);
    const std::string titles = draw_titles(studio, read_slide_captions(options, times), size);
    const std::string graph = build_join_graph(segments, edit) + ";[vout]null" + titles + "[vt]";
    const Arguments sound = have_sound(segments) ? Arguments{"-map", "[aout]"} : Arguments{};
    studio.render(joined({joining.inputs(), {"-filter_complex", graph, "-map", "[vt]"}, sound}),
                  std::min(length, whole), target);
}

}  // namespace

Json run_video_pipeline(MediaWork& work, const std::vector<MediaSource>& sources, pictures::Size size,
                        const Json& options, const fs::path& target) {
    VideoEditOptions edit = parse_video_edit_options(options);
    check_sources(work, sources, edit);
    Studio studio{work};
    // A single clip needs no joining, even if a transition is set.
    if (sources.size() == 1 && !sources.front().is_photo)
        return cut_clip(work, studio, sources.front().file, size, options, edit, target);
    // Without motion and transitions, photos share the requested duration.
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
    std::string choice = "fps=4,thumbnail=60,";  // the most typical frame of the first seconds
    if (time) {
        // There is no frame at the very end, so take one shortly before.
        const double last = std::max(0.0, probe.duration_seconds - 0.2);
        part = {"-ss", write_seconds(*time <= probe.duration_seconds ? std::min(*time, last) : *time)};
        choice.clear();
    }
    // With a blurred background, the engine outputs a frame only when another one follows.
    choice += "tpad=stop=1:stop_mode=clone,";
    const std::string fit = build_frame_fit_filter({size, edit.is_blurred, edit.focus_x, edit.focus_y});
    const std::string titles = draw_titles(studio, read_slide_captions(options, {{}}), size);
    studio.draw(joined({part,
                        media_input_arguments(copy),
                        {"-vf", choice + square_pixels + fit + ',' + probe.colours + ',' + picture_colours +
                                    titles}}),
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

#include "media/video/clip.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <fmt/format.h>

#include "base/failure.h"
#include "media/video/captions.h"
#include "media/video/fonts.h"
#include "media/video/silence.h"
#include "media/video/titles.h"

namespace media {

namespace {

constexpr double latest_start = 10'800;
constexpr double longest_video = 180;
constexpr int samples_per_second = 16'000;

// The selected part of the clip.
struct Part {
    Arguments input;
    double length = 0;
};

Part choose_part(const std::string& clip, const VideoProbe& probe, const Json& options) {
    const double start = read_video_number_option(options, "start", 0, 0, latest_start);
    const double duration = read_video_number_option(options, "duration", 15, 1, longest_video);
    const double length = std::min(duration, probe.duration_seconds - start);
    if (length <= 0) throw Failure{"Video option is outside the supported range"};
    return {joined({{"-ss", write_seconds(start), "-t", write_seconds(length)}, media_input_arguments(clip)}),
            length};
}

std::vector<TimeSpan> find_sound(Studio& studio, const Part& part,
                                 const VideoEditOptions::TrimSilence& silence) {
    const std::string search =
        fmt::format("silencedetect=noise={}dB:d={:.2f}", silence.noise_db, silence.min_seconds);
    const std::string log =
        studio.run(joined({part.input, {"-map", "0:a:0", "-af", search, "-f", "null", "-"}}), Studio::info);
    std::vector<TimeSpan> kept = compute_kept_spans(parse_silence_log(log, part.length), part.length);
    if (kept.empty()) throw Failure{"No speech or sound was found to keep in this clip"};
    return kept;
}

double length_of(const std::vector<TimeSpan>& spans) {
    double length = 0;
    for (const auto& [start, end] : spans)
        length += end - start;
    return length;
}

// Returns the audio of the kept spans in the format that Speech::transcribe expects.
std::vector<float> read_sound(Studio& studio, const Part& part, const std::vector<TimeSpan>& kept) {
    const std::string file = "audio.f32";
    const std::string rate = fmt::format("aresample={}:async=1:first_pts=0", samples_per_second);
    studio.run(joined({part.input, {"-map", "0:a:0", "-af", rate, "-ac", "1", "-f", "f32le", file}}));
    const std::string bytes = studio.read(file, (longest_video + 1) * samples_per_second * sizeof(float));
    std::vector<float> all(bytes.size() / sizeof(float));
    if (!all.empty()) std::memcpy(all.data(), bytes.data(), all.size() * sizeof(float));
    std::ranges::replace_if(
        all, [](float sample) { return !std::isfinite(sample); }, 0.0F);

    std::vector<float> sound;
    for (const auto& [start, end] : kept) {
        const auto place = [&](double time) {
            return all.begin() +
                   std::min<std::ptrdiff_t>(std::lround(time * samples_per_second), std::ssize(all));
        };
        sound.insert(sound.end(), place(start), place(end));
    }
    return sound;
}

const std::vector<SpokenPiece>& hear(MediaWork& work, Studio& studio, const Part& part,
                                     const std::vector<TimeSpan>& kept,
                                     const std::optional<std::string>& language) {
    if (work.heard) return *work.heard;
    const std::vector<float> sound = read_sound(studio, part, kept);
    try {
        work.heard = work.speech.transcribe(sound, language, work.stop);
    } catch (const std::exception&) {
        if (work.stop.stop_requested()) throw Failure{"Media preparation cancelled"};
        throw Failure{"Cannot read the video's speech"};
    }
    return *work.heard;
}

std::string draw_captions(Studio& studio, const std::vector<SpokenPiece>& heard, pictures::Size size,
                          bool is_karaoke) {
    const std::vector<CaptionWord> words = build_caption_words(heard);
    if (words.empty()) throw Failure{"No speech was found in this video, so no captions were added"};
    const std::string script = build_caption_subtitle_script(words, size, is_karaoke);
    base::or_say("Cannot prepare captions", [&] { studio.write("captions.ass", script); });
    return fmt::format(",ass=captions.ass:fontsdir={}", fonts_folder);
}

Json transcript_of(const std::vector<SpokenPiece>& heard) {
    Json transcript = Json::array();
    for (const auto& [text, start, end] : heard)
        transcript.push_back({{"start", start}, {"end", end}, {"text", text}});
    return transcript;
}

}  // namespace

Json cut_clip(MediaWork& work, Studio& studio, const std::filesystem::path& clip, pictures::Size size,
              const Json& options, const VideoEditOptions& edit, const std::filesystem::path& target) {
    const std::string copy = studio.prepare_video_copy(clip, "clip");
    const VideoProbe probe = studio.probe_video(copy);
    const Part part = choose_part(copy, probe, options);
    std::vector<TimeSpan> kept{{0, part.length}};
    Json told = Json::object();
    if (edit.trim_silence) {
        if (!probe.has_audio) throw Failure{"This video has no sound track to trim silence from"};
        kept = find_sound(studio, part, *edit.trim_silence);
        told["silenceRemovedSeconds"] = part.length - length_of(kept);
    }

    std::string drawn = draw_titles(studio, read_slide_captions(options, {{}}), size);
    if (edit.auto_captions) {
        if (!probe.has_audio) throw Failure{"This video has no sound track to caption"};
        const auto& heard = hear(work, studio, part, kept, edit.auto_captions->language);
        drawn += draw_captions(studio, heard, size, edit.auto_captions->is_karaoke);
        told["transcript"] = transcript_of(heard);
    }

    const std::string fit = build_frame_fit_filter({size, edit.is_blurred, edit.focus_x, edit.focus_y});
    const std::string source = edit.trim_silence ? build_cut_and_join_graph(kept) + ";[cv]" : "[0:v]";
    const std::string graph = source + square_pixels + fit + ',' + probe.colours + drawn + "[vout]";
    Arguments arguments = joined({part.input, {"-filter_complex", graph, "-map", "[vout]"}});
    if (probe.has_audio) arguments = joined({arguments, {"-map", edit.trim_silence ? "[ca]" : "0:a:0"}});
    studio.render(arguments, length_of(kept), target);
    return told;
}

}  // namespace media

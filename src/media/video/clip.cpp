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

constexpr double max_start = 10'800;
constexpr double max_duration = 180;
constexpr int samples_per_second = 16'000;

// The selected part of the clip.
struct Part {
    Arguments input;
    double length = 0;
};

Part select_part(const std::string& clip, const VideoProbe& probe, const Json& options) {
    const double start = read_video_number_option(options, "start", 0, 0, max_start);
    const double duration = read_video_number_option(options, "duration", 15, 1, max_duration);
    const double length = std::min(duration, probe.duration_seconds - start);
    if (length <= 0) throw Failure{"Video option is outside the supported range"};
    return {concatenate(
                {{"-ss", format_seconds(start), "-t", format_seconds(length)}, media_input_arguments(clip)}),
            length};
}

std::vector<TimeSpan> find_audible_spans(EngineSession& engine, const Part& part,
                                         const VideoEditOptions::TrimSilence& silence) {
    const std::string search =
        fmt::format("silencedetect=noise={}dB:d={:.2f}", silence.noise_db, silence.min_seconds);
    const std::string log = engine.run(
        concatenate({part.input, {"-map", "0:a:0", "-af", search, "-f", "null", "-"}}), EngineSession::info);
    std::vector<TimeSpan> kept_spans = compute_kept_spans(parse_silence_log(log, part.length), part.length);
    if (kept_spans.empty()) throw Failure{"No speech or sound was found to keep in this clip"};
    return kept_spans;
}

double length_of(const std::vector<TimeSpan>& spans) {
    double length = 0;
    for (const auto& [start, end] : spans)
        length += end - start;
    return length;
}

// Returns the audio of the kept spans in the format that Speech::transcribe expects.
std::vector<float> read_audio(EngineSession& engine, const Part& part,
                              const std::vector<TimeSpan>& kept_spans) {
    const std::string file = "audio.f32";
    const std::string rate = fmt::format("aresample={}:async=1:first_pts=0", samples_per_second);
    engine.run(concatenate({part.input, {"-map", "0:a:0", "-af", rate, "-ac", "1", "-f", "f32le", file}}));
    const std::string bytes = engine.read(file, (max_duration + 1) * samples_per_second * sizeof(float));
    std::vector<float> all(bytes.size() / sizeof(float));
    if (!all.empty()) std::memcpy(all.data(), bytes.data(), all.size() * sizeof(float));
    std::ranges::replace_if(
        all, [](float sample) { return !std::isfinite(sample); }, 0.0F);

    std::vector<float> sound;
    for (const auto& [start, end] : kept_spans) {
        const auto sample_at = [&](double time) {
            return all.begin() +
                   std::min<std::ptrdiff_t>(std::lround(time * samples_per_second), std::ssize(all));
        };
        sound.insert(sound.end(), sample_at(start), sample_at(end));
    }
    return sound;
}

const std::vector<SpokenPiece>& transcribe_speech(MediaWork& work, EngineSession& engine, const Part& part,
                                                  const std::vector<TimeSpan>& kept_spans,
                                                  const std::optional<std::string>& language) {
    if (work.transcript) return *work.transcript;
    const std::vector<float> sound = read_audio(engine, part, kept_spans);
    try {
        work.transcript = work.speech.transcribe(sound, language, work.stop);
    } catch (const std::exception&) {
        if (work.stop.stop_requested()) throw Failure{"Media preparation cancelled"};
        throw Failure{"Cannot read the video's speech"};
    }
    return *work.transcript;
}

std::string build_captions_filter(EngineSession& engine, const std::vector<SpokenPiece>& pieces,
                                  pictures::Size size, bool is_karaoke) {
    const std::vector<CaptionWord> words = build_caption_words(pieces);
    if (words.empty()) throw Failure{"No speech was found in this video, so no captions were added"};
    const std::string script = build_caption_subtitle_script(words, size, is_karaoke);
    base::or_fail("Cannot prepare captions", [&] { engine.write("captions.ass", script); });
    return fmt::format(",ass=captions.ass:fontsdir={}", fonts_folder);
}

Json transcript_to_json(const std::vector<SpokenPiece>& pieces) {
    Json transcript = Json::array();
    for (const auto& [text, start, end] : pieces)
        transcript.push_back({{"start", start}, {"end", end}, {"text", text}});
    return transcript;
}

}  // namespace

Json cut_clip(MediaWork& work, EngineSession& engine, const std::filesystem::path& clip, pictures::Size size,
              const Json& options, const VideoEditOptions& edit, const std::filesystem::path& target) {
    const std::string copy = engine.prepare_video_copy(clip, "clip");
    const VideoProbe probe = engine.probe_video(copy);
    const Part part = select_part(copy, probe, options);
    std::vector<TimeSpan> kept_spans{{0, part.length}};
    Json result = Json::object();
    if (edit.trim_silence) {
        if (!probe.has_audio) throw Failure{"This video has no sound track to trim silence from"};
        kept_spans = find_audible_spans(engine, part, *edit.trim_silence);
        result["silenceRemovedSeconds"] = part.length - length_of(kept_spans);
    }

    std::string text_filters = build_title_filters(engine, read_slide_captions(options, {{}}), size);
    if (edit.auto_captions) {
        if (!probe.has_audio) throw Failure{"This video has no sound track to caption"};
        const auto& pieces = transcribe_speech(work, engine, part, kept_spans, edit.auto_captions->language);
        text_filters += build_captions_filter(engine, pieces, size, edit.auto_captions->is_karaoke);
        result["transcript"] = transcript_to_json(pieces);
    }

    const std::string fit = build_frame_fit_filter({size, edit.is_blurred, edit.focus_x, edit.focus_y});
    const std::string source = edit.trim_silence ? build_cut_and_join_graph(kept_spans) + ";[cv]" : "[0:v]";
    const std::string graph = source + square_pixels + fit + ',' + probe.colors + text_filters + "[vout]";
    Arguments arguments = concatenate({part.input, {"-filter_complex", graph, "-map", "[vout]"}});
    if (probe.has_audio) arguments = concatenate({arguments, {"-map", edit.trim_silence ? "[ca]" : "0:a:0"}});
    engine.render(arguments, length_of(kept_spans), target);
    return result;
}

}  // namespace media

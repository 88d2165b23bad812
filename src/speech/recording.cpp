#include "speech/recording.h"

#include <algorithm>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/localize.h"
#include "base/text.h"
#include "platform/low_priority.h"
#include "speech/audio_track.h"
#include "speech/engine.h"
#include "speech/model.h"

namespace speech {

namespace {

namespace fs = std::filesystem;

constexpr std::size_t max_name_bytes = 255;  // the limit of all common file systems

void check_extension(const fs::path& recording) {
    constexpr std::string_view extensions[] = {".mp3", ".m4a", ".aac",  ".mp4", ".wav",
                                               ".ogg", ".oga", ".flac", ".opus"};
    if (std::ranges::count(extensions, base::ascii_lower(recording.extension().string())) == 0)
        throw Failure{"This file is not a recording"};
}

std::string transcript_name(const fs::path& recording, std::string_view language) {
    const std::string suffix = " – " + base::localize_text(language, "transcript") + ".txt";
    const std::string stem = recording.stem().string();
    return std::string{base::first_bytes(stem, max_name_bytes - suffix.size())} + suffix;
}

}  // namespace

Json Recordings::transcribe(const std::string& recording, const std::string& language) {
    check_extension(recording);
    if (!speech_model_present(engine_.model())) throw Failure{"Download the speech model first"};
    std::stop_token stop;
    {
        const std::lock_guard lock{mutex_};
        if (stop_source_) throw Failure{"Another recording is being transcribed. Wait until it is done."};
        stop = stop_source_.emplace().get_token();
    }
    const struct End {
        Recordings& all;
        ~End() {
            const std::lock_guard lock{all.mutex_};
            all.stop_source_.reset();
        }
    } end{*this};
    return platform::run_at_low_priority([&] { return create_transcript(recording, language, stop); });
}

void Recordings::stop() {
    const std::lock_guard lock{mutex_};
    if (stop_source_) stop_source_->request_stop();
}

Json Recordings::create_transcript(const std::string& recording, const std::string& language,
                                   const std::stop_token& stop) {
    std::vector<std::string> texts;
    const auto transcribe_piece = [&](const Piece& piece) {
        const double length = static_cast<double>(piece.sound.size()) / samples_per_second;
        const auto report_progress = [&](double done) {
            events_("tavrel:recording-heard", {{"path", recording},
                                               {"seconds", piece.end - length * (1 - done)},
                                               {"length", std::max(piece.length, piece.end)}});
        };
        std::string text;
        try {
            text = engine_.transcribe_recording(piece.sound, language, report_progress, stop);
        } catch (const Failure&) {
            if (!stop.stop_requested()) throw;
        }
        if (stop.stop_requested()) throw Failure{"Transcription stopped"};
        if (!text.empty()) texts.push_back(text);
        events_("tavrel:recording-progress", {{"path", recording}, {"seconds", piece.end}});
    };
    const double seconds = read_recording_audio(profile_, recording, stop, transcribe_piece);
    const std::string text = base::join(texts, "\n\n");
    if (text.empty()) throw Failure{"No speech was found in this recording"};

    const fs::path folder = profile_ / "transcripts" / base::new_uuid();
    const fs::path file = folder / transcript_name(recording, language);
    base::or_fail("Cannot save the transcript", [&] {
        base::make_private_folder(folder);
        base::write_file(file, text);
    });
    return {{"path", file.string()}, {"seconds", seconds}, {"words", base::words(text).size()}};
}

}  // namespace speech

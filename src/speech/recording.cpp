#include "speech/recording.h"

#include <algorithm>

#include "base/failure.h"
#include "base/files.h"
#include "base/ids.h"
#include "base/localize.h"
#include "base/text.h"
#include "platform/behind_others.h"
#include "speech/engine.h"
#include "speech/model.h"
#include "speech/sound_track.h"

namespace speech {

namespace {

namespace fs = std::filesystem;

constexpr std::size_t longest_name = 255;  // bytes; the limit of all common file systems

void check_kind(const fs::path& recording) {
    constexpr std::string_view kinds[] = {".mp3", ".m4a", ".aac",  ".mp4", ".wav",
                                          ".ogg", ".oga", ".flac", ".opus"};
    if (std::ranges::count(kinds, base::ascii_lower(recording.extension().string())) == 0)
        throw Failure{"This file is not a recording"};
}

std::string name_of_text(const fs::path& recording, std::string_view language) {
    const std::string ending = " – " + base::localize_text(language, "transcript") + ".txt";
    const std::string stem = recording.stem().string();
    return std::string{base::first_bytes(stem, longest_name - ending.size())} + ending;
}

}  // namespace

Json Recordings::transcribe(const std::string& recording, const std::string& language) {
    check_kind(recording);
    if (!speech_model_present(engine_.model())) throw Failure{"Download the speech model first"};
    std::stop_token stop;
    {
        const std::lock_guard held{mutex_};
        if (under_way_) throw Failure{"Another recording is being transcribed. Wait until it is done."};
        stop = under_way_.emplace().get_token();
    }
    const struct End {
        Recordings& all;
        ~End() {
            const std::lock_guard held{all.mutex_};
            all.under_way_.reset();
        }
    } end{*this};
    return platform::behind_others([&] { return write_down(recording, language, stop); });
}

void Recordings::stop() {
    const std::lock_guard held{mutex_};
    if (under_way_) under_way_->request_stop();
}

Json Recordings::write_down(const std::string& recording, const std::string& language,
                            const std::stop_token& stop) {
    std::vector<std::string> texts;
    const auto take = [&](const Piece& piece) {
        const double length = static_cast<double>(piece.sound.size()) / samples_per_second;
        const auto tell = [&](double done) {
            events_("tavrel:recording-heard", {{"path", recording},
                                               {"seconds", piece.end - length * (1 - done)},
                                               {"length", std::max(piece.length, piece.end)}});
        };
        std::string text;
        try {
            text = engine_.transcribe_patiently(piece.sound, language, tell, stop);
        } catch (const Failure&) {
            if (!stop.stop_requested()) throw;
        }
        if (stop.stop_requested()) throw Failure{"Transcription stopped"};
        if (!text.empty()) texts.push_back(text);
        events_("tavrel:recording-progress", {{"path", recording}, {"seconds", piece.end}});
    };
    const double seconds = read_recording_audio(profile_, recording, stop, take);
    const std::string text = base::join(texts, "\n\n");
    if (text.empty()) throw Failure{"No speech was found in this recording"};

    const fs::path folder = profile_ / "transcripts" / base::new_uuid();
    const fs::path file = folder / name_of_text(recording, language);
    base::or_say("Cannot save the transcript", [&] {
        base::make_private_folder(folder);
        base::write_file(file, text);
    });
    return {{"path", file.string()}, {"seconds", seconds}, {"words", base::words(text).size()}};
}

}  // namespace speech

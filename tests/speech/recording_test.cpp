#include "speech/recording.h"

#include <fstream>

#include "platform/child.h"
#include "scripted_engine.h"
#include "speech/audio_track.h"
#include "speech/resampler.h"
#include "wait_until.h"

namespace {

namespace fs = std::filesystem;
using speech::RecognitionOptions;
using speech::RecognitionResult;
using speech::Sound;
using testing::DoubleNear;
using testing::ElementsAre;
using testing::IsEmpty;

class Recording : public testing::Test {
  protected:
    // Makes a recording of the user with these FFmpeg arguments.
    fs::path make(const std::string& name, std::vector<std::string> arguments) const {
        const fs::path file = folder / name;
        arguments.insert(arguments.begin(), {"ffmpeg", "-v", "error", "-y"});
        arguments.push_back(file.string());
        const platform::Outcome outcome = platform::run_program({.arguments = arguments});
        EXPECT_EQ(outcome.status, 0) << outcome.errors;
        return file;
    }
    static std::vector<std::string> beep(double seconds) {
        return {"-f", "lavfi", "-i",
                "aevalsrc='sin(500*t)*gt(sin(20*t),0)':s=44100:d=" + std::to_string(seconds)};
    }

    Json transcribe(const fs::path& file, const std::string& language = "en") {
        return recordings.transcribe(file.string(), language);
    }
    std::string error_of(const fs::path& file) {
        return failure_message([&] { transcribe(file); });
    }
    std::vector<double> reported_seconds(std::string_view event) const {
        std::vector<double> seconds;
        for (const auto& [name, payload] : events) {
            if (name == event) seconds.push_back(payload["seconds"]);
        }
        return seconds;
    }

    ScriptedEngine script;
    const fs::path folder = script.folder.path;
    const fs::path profile = folder / "profile";
    std::vector<std::pair<std::string, Json>> events;
    speech::Recordings recordings{script.engine, profile, [this](std::string_view name, const Json& payload) {
                                      events.emplace_back(name, payload);
                                  }};
};

TEST_F(Recording, IsTranscribedFromAllCommonFormats) {
    const std::pair<const char*, std::vector<std::string>> kinds[] = {
        {"talk.mp3", {}},
        {"Talk.M4A", {}},
        {"talk.aac", {}},
        {"talk.wav", {"-ac", "2"}},
        {"talk.ogg", {}},
        {"talk.oga", {}},
        {"talk.flac", {}},
        {"talk.opus", {}},
        {"talk.mp4", {"-f", "lavfi", "-i", "testsrc=d=3:s=64x64", "-map", "1:v", "-map", "0:a"}}};
    for (const auto& [name, options] : kinds) {
        std::vector<std::string> arguments = beep(3);
        arguments.insert(arguments.end(), options.begin(), options.end());
        const Json text = transcribe(make(name, arguments));
        EXPECT_THAT(text["seconds"].get<double>(), DoubleNear(3, 0.2)) << name;
        EXPECT_EQ(text["words"], 1);
        EXPECT_EQ(base::read_file(text["path"].get<std::string>(), 100), "Hello");
        EXPECT_EQ(fs::path{text["path"].get<std::string>()}.filename(),
                  fs::path{name}.stem().string() + " – transcript.txt");
    }
    EXPECT_THAT(base::entries_of(profile / "media-policies"), IsEmpty());
}

TEST_F(Recording, OfSevenMinutesIsTranscribedInTwoPieces) {
    script.recognize = [](Sound, const RecognitionOptions& recognition_options) {
        recognition_options.progress(0.5);
        return RecognitionResult{RecognitionResult::recognized, {{" one", 0, 1}, {" two", 1, 2}}};
    };
    std::vector<std::string> arguments = beep(420);
    arguments.insert(arguments.end(), {"-ar", "16000"});
    const std::string long_name = "Schůzka " + std::string(230, 'x');
    const Json text = transcribe(make(long_name + ".wav", arguments), "cs");
    EXPECT_EQ(text["seconds"], 420);
    EXPECT_EQ(text["words"], 4);
    const fs::path file = text["path"].get<std::string>();
    EXPECT_EQ(base::read_file(file, 100), "one two\n\none two");
    EXPECT_TRUE(file.filename().string().ends_with("x – přepis.txt"));
    EXPECT_THAT(reported_seconds("tavrel:recording-progress"), ElementsAre(300, 420));
    EXPECT_THAT(reported_seconds("tavrel:recording-heard"), ElementsAre(150, 360));
    EXPECT_EQ(events[0].second["length"], 420);
}

TEST_F(Recording, ReportsWhyItCannotBeTranscribed) {
    const fs::path talk = make("talk.mp3", beep(1));
    const fs::path film = make("film.mp4", {"-f", "lavfi", "-i", "testsrc=d=1:s=64x64"});
    const fs::path silence = make("silence.wav", {"-f", "lavfi", "-i", "anullsrc=d=1"});
    // Four hours, which is longer than allowed.
    const fs::path endless = make("endless.flac", {"-f", "lavfi", "-i", "anullsrc=r=8000:cl=mono:d=14400"});
    base::write_file(folder / "words.mp3", "Dear diary");
    base::write_file(folder / "empty.mp3", "");
    constexpr const char* unknown =
        "This recording format cannot be read. Save it as MP3, M4A or WAV and try again.";
    const std::pair<fs::path, const char*> cases[] = {
        {folder / "notes.txt", "This file is not a recording"},
        {folder / ".mp3", "This file is not a recording"},
        {folder / "missing.mp3", "The recording cannot be opened"},
        {folder / "words.mp3", unknown},
        {folder / "empty.mp3", unknown},
        {film, "The file has no sound track"},
        {silence, "No speech was found in this recording"},
        {endless, "The recording is longer than three hours. Split it into shorter parts."},
    };
    for (const auto& [file, error] : cases)
        EXPECT_EQ(error_of(file), error) << file;
    EXPECT_FALSE(fs::exists(profile / "transcripts"));

    // A recording that was cut off is transcribed up to that point.
    fs::resize_file(talk, fs::file_size(talk) / 2);
    EXPECT_EQ(transcribe(talk)["words"], 1);

    fs::remove(script.engine.model());
    EXPECT_EQ(error_of(folder / "notes.txt"), "This file is not a recording");
    EXPECT_EQ(error_of(talk), "Download the speech model first");
}

TEST_F(Recording, ExcludesOthersAndCanBeStopped) {
    recordings.stop();  // nothing to stop, and no effect on the next recording
    const fs::path talk = make("talk.wav", beep(310));
    const fs::path other = make("other.wav", beep(1));
    std::atomic<int> pieces = 0;
    script.recognize = [&](Sound, const RecognitionOptions& recognition_options) {
        if (++pieces == 1) {
            EXPECT_EQ(error_of(other), "Another recording is being transcribed. Wait until it is done.");
            recordings.stop();
            EXPECT_TRUE(recognition_options.stop.stop_requested()) << "stops in the middle of a piece";
        }
        return RecognitionResult{RecognitionResult::recognized, {{" Hello", 0, 1}}};
    };
    EXPECT_EQ(error_of(talk), "Transcription stopped");
    EXPECT_EQ(pieces, 1);
    EXPECT_FALSE(fs::exists(profile / "transcripts"));
    EXPECT_EQ(transcribe(other)["words"], 1);
}

TEST(Resampler, InterpolatesLinearly) {
    std::vector<float> samples;
    std::vector<std::uint64_t> totals;
    const auto add_piece = [&](Sound piece, std::uint64_t total) {
        samples.insert(samples.end(), piece.begin(), piece.end());
        totals.push_back(total);
    };
    const auto resample = [&](int rate, int channels, std::vector<float> frames) {
        samples.clear();
        speech::Resampler resampler{rate, channels, add_piece};
        resampler.add(frames);
        resampler.finish();
        return samples;
    };
    EXPECT_THAT(resample(16'000, 1, {0.1F, 0.2F, 0.3F}), ElementsAre(0.1F, 0.2F, 0.3F));
    EXPECT_THAT(resample(8'000, 2, {0, 0, 1, 0, NAN, 1}), ElementsAre(0, 0.25F, 0.5F, 0.25F, 0));
    EXPECT_THAT(resample(32'000, 1, {1, 2, 3, 4, 5}), ElementsAre(1, 3, 5));

    totals.clear();
    resample(16'000, 1, std::vector<float>(speech::Resampler::piece_size));
    EXPECT_THAT(totals, ElementsAre(speech::Resampler::piece_size));
}

}  // namespace

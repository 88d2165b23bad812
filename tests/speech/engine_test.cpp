#include "speech/engine.h"

#include <latch>
#include <thread>

#include "scripted_engine.h"
#include "wait_until.h"

namespace {

using namespace std::chrono_literals;
using speech::RecognitionOptions;
using speech::RecognitionResult;
using speech::Sound;
using testing::DoubleEq;
using testing::IsEmpty;
using testing::SizeIs;

TEST(Engine, SkipsSilence) {
    ScriptedEngine script;
    for (const auto& silent : {tone(0.249), tone(10, 0.02F)}) {
        EXPECT_EQ(script.engine.transcribe_dictation(silent, "en"), "");
        EXPECT_THAT(script.engine.transcribe_captions(silent, "en"), IsEmpty());
    }
    EXPECT_EQ(script.load_count, 0);
    EXPECT_EQ(script.engine.transcribe_dictation(tone(5, 0) + tone(0.05) + tone(5, 0), "en"), "Hello");
}

TEST(Engine, ShortensPausesExceptForCaptions) {
    ScriptedEngine script;
    const auto sound = tone(1, 0) + tone(1) + tone(2, 0) + tone(1);
    script.engine.transcribe_dictation(sound, "en");
    script.engine.transcribe_captions(sound, "en");
    const auto asked = script.requests();
    EXPECT_THAT(asked[0].seconds, DoubleEq(3));
    EXPECT_THAT(asked[1].seconds, DoubleEq(5));
    EXPECT_TRUE(asked[1].words);
}

TEST(Engine, DetectsTheLanguageIfTheGivenOneIsUnsupported) {
    ScriptedEngine script;
    for (const auto& [requested, used] :
         {std::pair{"cs", "cs"}, {"sk", ""}, {"CS", ""}, {"cs-CZ", ""}, {"", ""}}) {
        script.engine.transcribe_dictation(tone(1), requested);
        EXPECT_EQ(script.requests().back().language, used) << requested;
    }
}

TEST(Engine, MakesDraftsOfShortClipsOnly) {
    ScriptedEngine script;
    script.engine.transcribe_dictation(tone(1), "en", true);
    EXPECT_TRUE(script.requests().back().draft);
    script.engine.transcribe_dictation(speech_like_tone(30), "en", true);
    EXPECT_FALSE(script.requests().back().draft);
}

TEST(Engine, ReportsErrorsAndRecovers) {
    ScriptedEngine script;
    const auto say = [&] {
        return failure_message([&] { script.engine.transcribe_dictation(tone(1), "en"); });
    };
    script.recognize = [](Sound, const RecognitionOptions&) {
        return RecognitionResult{RecognitionResult::unavailable, {}};
    };
    EXPECT_EQ(say(), "Speech recognition is unavailable");
    script.recognize = [](Sound, const RecognitionOptions&) {
        return RecognitionResult{RecognitionResult::failed, {}};
    };
    EXPECT_EQ(say(), "Speech recognition failed");
    script.recognize = [](Sound, const RecognitionOptions&) {
        return RecognitionResult{RecognitionResult::recognized, {{" \xC5 Tavril", 0, 1}}};
    };
    EXPECT_EQ(script.engine.transcribe_dictation(tone(1), "en"), "\uFFFD Tavrel");

    std::filesystem::remove(script.engine.model());
    EXPECT_EQ(failure_message([&] { script.engine.transcribe_captions(tone(1), "en"); }),
              "Automatic captions need the speech model: turn on dictation in Settings first");
    speech::Engine without{script.folder.path / "none", [](const auto&) { return nullptr; }};
    EXPECT_EQ(failure_message([&] { without.transcribe_dictation(tone(1), "en"); }),
              "Could not load the speech model. Download it again in the dictation help.");
}

// Dictation doesn't wait until a recording of an hour is transcribed.
TEST(Engine, TranscribesDictationWhileItTranscribesARecording) {
    ScriptedEngine script;
    std::latch has_begun{1};
    std::latch has_spoken{1};
    script.recognize = [&](Sound sound, const RecognitionOptions& options) {
        if (!options.progress) return RecognitionResult{RecognitionResult::recognized, {{" quick", 0, 1}}};
        EXPECT_EQ(sound.size(), speech_like_tone(60).size());
        options.progress(0.5);
        has_begun.count_down();
        has_spoken.wait();
        return RecognitionResult{RecognitionResult::recognized, {{" long", 0, 60}}};
    };
    std::jthread recording{[&] {
        double reported = 0;
        EXPECT_EQ(script.engine.transcribe_recording(speech_like_tone(60), "en",
                                                     [&](double done) { reported = done; }),
                  "long");
        EXPECT_EQ(reported, 0.5);
    }};
    has_begun.wait();
    EXPECT_EQ(script.engine.transcribe_dictation(tone(1), "en"), "quick");
    // Ignored while the engine is in use.
    script.engine.unload_if_idle(std::chrono::steady_clock::now() + 1h);
    EXPECT_EQ(script.engine.transcribe_dictation(tone(1), "en"), "quick");
    EXPECT_EQ(script.load_count, 1);
    has_spoken.count_down();
}

TEST(Engine, PreloadsTheModelAndUnloadsItAfterTenMinutes) {
    ScriptedEngine script;
    script.engine.warm_up();
    script.engine.warm_up();
    wait_until([&] { return !script.requests().empty(); }, "a warm engine");
    script.engine.transcribe_dictation(tone(1), "en");
    const auto now = std::chrono::steady_clock::now();
    script.engine.unload_if_idle(now + 9min);
    script.engine.transcribe_dictation(tone(1), "en");
    EXPECT_EQ(script.load_count, 1);
    EXPECT_THAT(script.requests(), SizeIs(3));
    script.engine.unload_if_idle(now + 11min);
    script.engine.transcribe_dictation(tone(1), "en");
    EXPECT_EQ(script.load_count, 2);
}

}  // namespace

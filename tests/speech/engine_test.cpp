#include "speech/engine.h"

#include <latch>
#include <thread>

#include "scripted.h"
#include "wait_until.h"

namespace {

using namespace std::chrono_literals;
using speech::Heard;
using speech::Sound;
using speech::Wish;
using testing::DoubleEq;
using testing::IsEmpty;
using testing::SizeIs;

TEST(Engine, is_not_asked_about_silence) {
    ScriptedEngine script;
    for (const auto& silent : {tone(0.249), tone(10, 0.02F)}) {
        EXPECT_EQ(script.engine.transcribe_dictation(silent, "en"), "");
        EXPECT_THAT(script.engine.transcribe_captions(silent, "en"), IsEmpty());
    }
    EXPECT_EQ(script.loaded, 0);
    EXPECT_EQ(script.engine.transcribe_dictation(tone(5, 0) + tone(0.05) + tone(5, 0), "en"), "Hello");
}

TEST(Engine, hears_half_a_second_of_each_pause_but_all_of_what_gets_captions) {
    ScriptedEngine script;
    const auto sound = tone(1, 0) + tone(1) + tone(2, 0) + tone(1);
    script.engine.transcribe_dictation(sound, "en");
    script.engine.transcribe_captions(sound, "en");
    const auto asked = script.asked();
    EXPECT_THAT(asked[0].seconds, DoubleEq(3));
    EXPECT_THAT(asked[1].seconds, DoubleEq(5));
    EXPECT_TRUE(asked[1].words);
}

TEST(Engine, finds_the_language_out_where_it_knows_no_such_one) {
    ScriptedEngine script;
    for (const auto& [given, used] :
         {std::pair{"cs", "cs"}, {"sk", ""}, {"CS", ""}, {"cs-CZ", ""}, {"", ""}}) {
        script.engine.transcribe_dictation(tone(1), given);
        EXPECT_EQ(script.asked().back().language, used) << given;
    }
}

TEST(Engine, makes_drafts_of_short_clips_only) {
    ScriptedEngine script;
    script.engine.transcribe_dictation(tone(1), "en", true);
    EXPECT_TRUE(script.asked().back().draft);
    script.engine.transcribe_dictation(speaking(30), "en", true);
    EXPECT_FALSE(script.asked().back().draft);
}

TEST(Engine, says_what_went_wrong_and_works_again_afterwards) {
    ScriptedEngine script;
    const auto say = [&] { return refusal_of([&] { script.engine.transcribe_dictation(tone(1), "en"); }); };
    script.hears = [](Sound, const Wish&) { return Heard{Heard::unavailable, {}}; };
    EXPECT_EQ(say(), "Speech recognition is unavailable");
    script.hears = [](Sound, const Wish&) { return Heard{Heard::failed, {}}; };
    EXPECT_EQ(say(), "Speech recognition failed");
    script.hears = [](Sound, const Wish&) { return Heard{Heard::heard, {{" \xC5 Tavril", 0, 1}}}; };
    EXPECT_EQ(script.engine.transcribe_dictation(tone(1), "en"), "\uFFFD Tavrel");

    std::filesystem::remove(script.engine.model());
    EXPECT_EQ(refusal_of([&] { script.engine.transcribe_captions(tone(1), "en"); }),
              "Automatic captions need the speech model: turn on dictation in Settings first");
    speech::Engine without{script.folder.path / "none", [](const auto&) { return nullptr; }};
    EXPECT_EQ(refusal_of([&] { without.transcribe_dictation(tone(1), "en"); }),
              "Could not load the speech model. Download it again in the dictation help.");
}

// Dictation doesn't wait until a recording of an hour is transcribed.
TEST(Engine, hears_who_speaks_beside_a_recording) {
    ScriptedEngine script;
    std::latch has_begun{1};
    std::latch has_spoken{1};
    script.hears = [&](Sound sound, const Wish& wish) {
        if (!wish.progress) return Heard{Heard::heard, {{" quick", 0, 1}}};
        EXPECT_EQ(sound.size(), speaking(60).size());
        wish.progress(0.5);
        has_begun.count_down();
        has_spoken.wait();
        return Heard{Heard::heard, {{" long", 0, 60}}};
    };
    std::jthread recording{[&] {
        double told = 0;
        EXPECT_EQ(script.engine.transcribe_patiently(speaking(60), "en", [&](double done) { told = done; }),
                  "long");
        EXPECT_EQ(told, 0.5);
    }};
    has_begun.wait();
    EXPECT_EQ(script.engine.transcribe_dictation(tone(1), "en"), "quick");
    script.engine.rest(std::chrono::steady_clock::now() + 1h);  // ignored while the engine is in use
    EXPECT_EQ(script.engine.transcribe_dictation(tone(1), "en"), "quick");
    EXPECT_EQ(script.loaded, 1);
    has_spoken.count_down();
}

TEST(Engine, is_loaded_before_the_first_word_and_given_back_after_ten_minutes) {
    ScriptedEngine script;
    script.engine.warm_up();
    script.engine.warm_up();
    wait_until([&] { return !script.asked().empty(); }, "a warm engine");
    script.engine.transcribe_dictation(tone(1), "en");
    const auto now = std::chrono::steady_clock::now();
    script.engine.rest(now + 9min);
    script.engine.transcribe_dictation(tone(1), "en");
    EXPECT_EQ(script.loaded, 1);
    EXPECT_THAT(script.asked(), SizeIs(3));
    script.engine.rest(now + 11min);
    script.engine.transcribe_dictation(tone(1), "en");
    EXPECT_EQ(script.loaded, 2);
}

}  // namespace

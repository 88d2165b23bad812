// Tests the real recognizer with a model that knows a few words.
#include <chrono>

#include "base/json.h"
#include "base/text.h"
#include "platform/child.h"
#include "platform/module.h"
#include "scripted.h"
#include "speech/module/module.h"

namespace {

namespace fs = std::filesystem;

std::string output_of(const std::vector<std::string>& command, std::string_view input = {}) {
    const platform::Outcome outcome =
        platform::run_program({.arguments = command}, input, {.output = 64 << 20});
    EXPECT_EQ(outcome.status, 0) << command[0] << ": " << outcome.errors;
    return outcome.output;
}

std::vector<float> say(const std::string& voice, const std::string& words) {
    const std::string spoken = output_of({"espeak-ng", "-v", voice, "-s", "150", "--stdout", words});
    const std::string samples = output_of(
        {"ffmpeg", "-v", "error", "-i", "-", "-ac", "1", "-ar", "16000", "-f", "f32le", "-"}, spoken);
    std::vector<float> sound(samples.size() / sizeof(float));
    std::memcpy(sound.data(), samples.data(), sound.size() * sizeof(float));
    return sound;
}

class Hearing : public testing::Test {
  protected:
    Hearing() {
        const std::string model = output_of({"gunzip", "-c", TEST_FILES "/words.bin.gz"});
        base::write_file(file, model);
        standins::choose_speech_model(model);
    }
    const TestFolder folder;
    const fs::path file = folder.path / "words.bin";
};

std::string bare(std::string_view text) {
    std::string words = base::lower(text);
    std::erase_if(words, [](char c) { return c == '.' || c == ','; });
    return words;
}

TEST_F(Hearing, tells_what_was_said_in_two_languages) {
    speech::Engine engine{file};
    const std::string clips = base::read_file(TEST_FILES "/heard.tsv", 10'000);
    for (const std::string_view line : base::lines(clips)) {
        const auto columns = base::split(line, '\t');
        const std::string voice{columns[0]};
        const std::vector<float> sound = say(voice, std::string{columns[1]});
        EXPECT_EQ(bare(engine.transcribe_dictation(sound, voice.substr(0, 2))), columns[1]);
    }
}

TEST_F(Hearing, knows_when_each_word_was_said) {
    speech::Engine engine{file};
    const auto words = engine.transcribe_captions(say("en-us", "send report tomorrow"), "en");
    std::string text;
    double end = 0;
    for (const speech::Segment& word : words) {
        text += word.text;
        EXPECT_GE(word.start, end);
        EXPECT_GT(word.end, word.start);
        end = word.end;
    }
    EXPECT_EQ(text, " send report tomorrow");
    EXPECT_LT(end, 3);
}

TEST_F(Hearing, works_on_old_processors_and_refuses_what_is_no_model) {
    for (const char* const module : {"tavrel-speech.so", "tavrel-speech-old.so"}) {
        const auto open =
            reinterpret_cast<speech::OpenModel>(platform::open_module(module, speech::module_symbol));
        const std::unique_ptr<speech::Recogniser> recogniser{open(file.c_str())};
        ASSERT_TRUE(recogniser);
        const auto heard = recogniser->listen(say("cs", "pošli zprávu"), {.language = "cs", .draft = true});
        ASSERT_EQ(heard.segments.size(), 1U);
        EXPECT_EQ(bare(base::trim(heard.segments[0].text)), "pošli zprávu");

        const fs::path odd = folder.path / "odd.bin";
        const std::string model = base::read_file(file, 64 << 20);
        for (const std::string& bytes :
             {std::string{}, std::string{"no model"}, model.substr(0, model.size() / 2)}) {
            base::write_file(odd, bytes);
            EXPECT_EQ(open(odd.c_str()), nullptr) << bytes.size();
        }
    }
}

}  // namespace

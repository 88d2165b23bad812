// Tests the real recognizer with a model that knows a few words.
#include <chrono>

#include "base/json.h"
#include "base/text.h"
#include "platform/child.h"
#include "platform/module.h"
#include "scripted_engine.h"
#include "speech/module/module.h"

namespace {

namespace fs = std::filesystem;

std::string output_of(const std::vector<std::string>& command, std::string_view input = {}) {
    const platform::Outcome outcome =
        platform::run_program({.arguments = command}, input, {.output = 64 << 20});
    EXPECT_EQ(outcome.status, 0) << command[0] << ": " << outcome.errors;
    return outcome.output;
}

std::vector<float> synthesize_speech(const std::string& voice, const std::string& words) {
    const std::string spoken = output_of({"espeak-ng", "-v", voice, "-s", "150", "--stdout", words});
    const std::string samples = output_of(
        {"ffmpeg", "-v", "error", "-i", "-", "-ac", "1", "-ar", "16000", "-f", "f32le", "-"}, spoken);
    std::vector<float> sound(samples.size() / sizeof(float));
    std::memcpy(sound.data(), samples.data(), sound.size() * sizeof(float));
    return sound;
}

class Recognition : public testing::Test {
  protected:
    Recognition() {
        const std::string model = output_of({"gunzip", "-c", TEST_FILES "/words.bin.gz"});
        base::write_file(file, model);
        standins::choose_speech_model(model);
    }
    const TestFolder folder;
    const fs::path file = folder.path / "words.bin";
};

std::string normalize(std::string_view text) {
    std::string words = base::lower(text);
    std::erase_if(words, [](char c) { return c == '.' || c == ','; });
    return words;
}

TEST_F(Recognition, TranscribesTwoLanguages) {
    speech::Engine engine{file};
    const std::string spoken_words = base::read_file(TEST_FILES "/spoken_words.tsv", 10'000);
    for (const std::string_view line : base::lines(spoken_words)) {
        const auto columns = base::split(line, '\t');
        const std::string voice{columns[0]};
        const std::vector<float> sound = synthesize_speech(voice, std::string{columns[1]});
        EXPECT_EQ(normalize(engine.transcribe_dictation(sound, voice.substr(0, 2))), columns[1]);
    }
}

TEST_F(Recognition, ReturnsTheTimeOfEachWord) {
    speech::Engine engine{file};
    const auto words = engine.transcribe_captions(synthesize_speech("en-us", "send report tomorrow"), "en");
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

TEST_F(Recognition, SupportsOldProcessorsAndRejectsInvalidModels) {
    for (const char* const module : {"tavrel-speech.so", "tavrel-speech-old.so"}) {
        const auto open =
            reinterpret_cast<speech::OpenModel>(platform::load_module(module, speech::module_symbol));
        const std::unique_ptr<speech::Recognizer> recognizer{open(file.c_str())};
        ASSERT_TRUE(recognizer);
        const auto result =
            recognizer->recognize(synthesize_speech("cs", "pošli zprávu"), {.language = "cs", .draft = true});
        ASSERT_EQ(result.segments.size(), 1U);
        EXPECT_EQ(normalize(base::trim(result.segments[0].text)), "pošli zprávu");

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

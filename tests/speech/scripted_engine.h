#pragma once

#include <cmath>
#include <functional>
#include <gmock/gmock.h>
#include <mutex>

#include "base/failure.h"
#include "speech/engine.h"
#include "standins/speech_model.h"
#include "store/test_workspace.h"

// Returns sound that is loud enough to be speech.
inline std::vector<float> tone(double seconds, float level = 0.3F) {
    std::vector<float> sound(static_cast<std::size_t>(seconds * speech::samples_per_second));
    for (std::size_t i = 0; i < sound.size(); ++i)
        sound[i] = level * std::sin(0.05F * static_cast<float>(i));
    return sound;
}

// Like tone(), but with the short breaks that speech has: an even sound counts as noise.
inline std::vector<float> speech_like_tone(double seconds) {
    std::vector<float> sound = tone(seconds);
    for (std::size_t i = 0; i < sound.size(); ++i) {
        if (i / 1600 % 2 == 1) sound[i] = 0;
    }
    return sound;
}

inline std::vector<float> operator+(std::vector<float> first, const std::vector<float>& second) {
    first.insert(first.end(), second.begin(), second.end());
    return first;
}

template <class Work>
std::string failure_message(Work&& work) {
    try {
        work();
        return "none";
    } catch (const Failure& failure) {
        return failure.what();
    }
}

// An engine whose recognizer answers as the test says and records what it was asked.
class ScriptedEngine {
  public:
    struct Request {
        double seconds;
        std::string language;
        bool words;
        bool draft;
    };
    std::function<speech::RecognitionResult(speech::Sound, const speech::RecognitionOptions&)> recognize =
        [](speech::Sound, const speech::RecognitionOptions&) {
            return speech::RecognitionResult{speech::RecognitionResult::recognized, {{" Hello", 0, 1}}};
        };

    ScriptedEngine() {
        standins::choose_speech_model("a model");
        base::write_file(folder.path / "model.bin", "a model");
    }

    std::vector<Request> requests() {
        const std::lock_guard lock{mutex_};
        return requests_;
    }

    const TestFolder folder;
    int load_count = 0;
    speech::Engine engine{folder.path / "model.bin", [this](const std::filesystem::path&) {
                              ++load_count;
                              return std::make_unique<ScriptedRecognizer>(*this);
                          }};

  private:
    struct ScriptedRecognizer : speech::Recognizer {
        explicit ScriptedRecognizer(ScriptedEngine& script) : script(script) {}
        speech::RecognitionResult recognize(speech::Sound sound,
                                            const speech::RecognitionOptions& options) override {
            {
                const std::lock_guard lock{script.mutex_};
                script.requests_.push_back({static_cast<double>(sound.size()) / speech::samples_per_second,
                                            options.language, options.words, options.draft});
            }
            return script.recognize(sound, options);
        }
        ScriptedEngine& script;
    };
    std::mutex mutex_;
    std::vector<Request> requests_;
};

#pragma once

#include <atomic>
#include <chrono>
#include <filesystem>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "base/fair_mutex.h"
#include "speech/recogniser.h"

namespace speech {

// Makes text of sound, for everybody in the program, with one loaded model. One after the other is served;
// only long work goes on beside whoever speaks: it has the lowest priority, and they would wait for minutes.
// What is silent gives nothing. Fails with the sentence that says what to do.
class Engine {
  public:
    explicit Engine(std::filesystem::path model, LoadRecogniser load = load_whisper);
    Engine(const Engine&) = delete;

    const std::filesystem::path& model() const { return model_; }

    // What somebody dictates in "cs", "en" …; any other text as the language: it is found out. A draft comes
    // much sooner and has more mistakes.
    std::string transcribe_dictation(Sound sound, std::string_view language, bool draft = false,
                                     const std::stop_token& stop = {});

    // The same for a long recording. `progress` gets the share that is done.
    std::string transcribe_patiently(Sound sound, std::string_view language,
                                     const std::function<void(double done)>& progress,
                                     const std::stop_token& stop = {});

    // Each word with its times, as captions need them; a word begins with its space. Fails at once when the
    // person has not downloaded the model.
    std::vector<Segment> transcribe_captions(Sound sound, std::string_view language,
                                             const std::stop_token& stop = {});
    void require_speech_model() const;

    // Loads the model while the person takes a breath. Returns at once.
    void warm_up();

    // Puts a downloaded file in its place; the next one who speaks gets it.
    void replace_model(const std::filesystem::path& downloaded);

    // Gives the memory back that nobody has needed for ten minutes.
    void rest(std::chrono::steady_clock::time_point now = std::chrono::steady_clock::now());

  private:
    static std::unique_ptr<Recogniser> load_whisper(const std::filesystem::path& model);
    std::shared_ptr<Recogniser> load();
    std::vector<Segment> listen(base::FairMutex& line, Sound sound, const Wish& wish);
    std::string write_down(base::FairMutex& line, Sound sound, Wish wish);

    const std::filesystem::path model_;
    const LoadRecogniser load_;
    base::FairMutex speaking_;
    base::FairMutex long_work_;
    std::mutex mutex_;  // of the next two
    std::shared_ptr<Recogniser> recogniser_;
    std::chrono::steady_clock::time_point last_use_;
    std::atomic<bool> is_warm_ = false;
    std::mutex warming_mutex_;
    std::jthread warming_;  // last: it uses what stands above
};

}  // namespace speech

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
#include "speech/recognizer.h"

namespace speech {

// Converts speech to text for the whole program, with a single loaded model. Requests run one after the
// other. Only long transcriptions run in parallel with dictation, which would otherwise wait for minutes.
// Silence gives no text. Fails with a message that tells the user what to do.
class Engine {
  public:
    explicit Engine(std::filesystem::path model, LoadRecognizer load = load_whisper);
    Engine(const Engine&) = delete;

    const std::filesystem::path& model() const { return model_; }

    // Transcribes dictation in the language "cs", "en" …; any other text means that it is detected. A draft
    // comes much sooner and has more mistakes.
    std::string transcribe_dictation(Sound sound, std::string_view language, bool draft = false,
                                     const std::stop_token& stop = {});

    // Like transcribe_dictation(), for a long recording. `progress` receives the completed share.
    std::string transcribe_recording(Sound sound, std::string_view language,
                                     const std::function<void(double done)>& progress,
                                     const std::stop_token& stop = {});

    // Returns each word with its times, as needed for captions. Words begin with their space. Fails at once
    // if the user has not downloaded the model.
    std::vector<Segment> transcribe_captions(Sound sound, std::string_view language,
                                             const std::stop_token& stop = {});
    void require_speech_model() const;

    // Loads the model in the background before the user starts to speak.
    void warm_up();

    // Moves a downloaded file into place. The next request uses it.
    void replace_model(const std::filesystem::path& downloaded);

    // Frees the memory of the model if it was not used for ten minutes.
    void unload_if_idle(std::chrono::steady_clock::time_point now = std::chrono::steady_clock::now());

  private:
    static std::unique_ptr<Recognizer> load_whisper(const std::filesystem::path& model);
    std::shared_ptr<Recognizer> load();
    std::vector<Segment> recognize(base::FairMutex& mutex, Sound sound, const RecognitionOptions& options);
    std::string transcribe(base::FairMutex& mutex, Sound sound, RecognitionOptions options);

    const std::filesystem::path model_;
    const LoadRecognizer load_;
    base::FairMutex dictation_mutex_;
    base::FairMutex recording_mutex_;
    std::mutex mutex_;  // guards the next two members
    std::shared_ptr<Recognizer> recognizer_;
    std::chrono::steady_clock::time_point last_use_;
    std::atomic<bool> is_warm_ = false;
    std::mutex warm_up_mutex_;
    std::jthread warm_up_thread_;  // last, since it uses the members above
};

}  // namespace speech

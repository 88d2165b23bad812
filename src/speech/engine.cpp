#include "speech/engine.h"

#include <algorithm>
#include <cmath>

#include "base/failure.h"
#include "base/localize.h"
#include "base/text.h"
#include "platform/module.h"
#include "speech/clean_up.h"
#include "speech/model.h"
#include "speech/module/module.h"
#include "speech/sound.h"

namespace speech {

namespace {

namespace fs = std::filesystem;
using Clock = std::chrono::steady_clock;

constexpr std::chrono::minutes max_idle_time{10};
constexpr std::size_t max_draft_size = 25 * samples_per_second;
constexpr const char* unavailable = "Speech recognition is unavailable";

std::string supported_speech_language(std::string_view code) {
    return base::is_language(code) ? std::string{code} : "";
}

const char* module_for_this_processor() {
#ifdef __x86_64__
    for (const bool is_supported : {__builtin_cpu_supports("avx2") != 0, __builtin_cpu_supports("fma") != 0,
                                    __builtin_cpu_supports("bmi2") != 0}) {
        if (!is_supported) return "tavrel-speech-old.so";
    }
#endif
    return "tavrel-speech.so";
}

std::vector<float> make_tone() {
    std::vector<float> tone(samples_per_second);
    for (std::size_t i = 0; i < tone.size(); ++i)
        tone[i] = 0.1F * std::sin(0.05F * static_cast<float>(i));
    return tone;
}

}  // namespace

Engine::Engine(fs::path model, LoadRecognizer load) : model_(std::move(model)), load_(std::move(load)) {}

std::unique_ptr<Recognizer> Engine::load_whisper(const fs::path& model) {
    static const auto open = base::or_fail(unavailable, [] {
        return reinterpret_cast<OpenModel>(platform::load_module(module_for_this_processor(), module_symbol));
    });
    return std::unique_ptr<Recognizer>{open(model.c_str())};
}

std::string Engine::transcribe_dictation(Sound sound, std::string_view language, bool draft,
                                         const std::stop_token& stop) {
    return transcribe(dictation_mutex_, sound,
                      {.language = supported_speech_language(language), .draft = draft, .stop = stop});
}

std::string Engine::transcribe_recording(Sound sound, std::string_view language,
                                         const std::function<void(double done)>& progress,
                                         const std::stop_token& stop) {
    return transcribe(recording_mutex_, sound,
                      {.language = supported_speech_language(language), .progress = progress, .stop = stop});
}

std::string Engine::transcribe(base::FairMutex& mutex, Sound sound, RecognitionOptions options) {
    if (!may_contain_speech(sound)) return {};
    const std::vector<float> spoken = shorten_pauses(sound);
    options.draft = options.draft && spoken.size() < max_draft_size;
    std::string text;
    for (const Segment& segment : recognize(mutex, spoken, options))
        text += segment.text;
    return clean_dictation_text(text);
}

std::vector<Segment> Engine::transcribe_captions(Sound sound, std::string_view language,
                                                 const std::stop_token& stop) {
    require_speech_model();
    if (!may_contain_speech(sound)) return {};
    std::vector<Segment> words =
        recognize(recording_mutex_, sound,
                  {.language = supported_speech_language(language), .words = true, .stop = stop});
    for (Segment& word : words)
        word.text = fix_misheard_product_name(word.text);
    return words;
}

void Engine::require_speech_model() const {
    if (!speech_model_present(model_))
        throw Failure{"Automatic captions need the speech model: turn on dictation in Settings first"};
}

std::shared_ptr<Recognizer> Engine::load() {
    const std::lock_guard lock{mutex_};
    if (!recognizer_) recognizer_ = load_(model_);
    if (!recognizer_)
        throw Failure{"Could not load the speech model. Download it again in the dictation help."};
    last_use_ = Clock::now();
    return recognizer_;
}

std::vector<Segment> Engine::recognize(base::FairMutex& mutex, Sound sound,
                                       const RecognitionOptions& options) {
    const std::lock_guard lock{mutex};
    RecognitionResult result = load()->recognize(sound, options);
    if (result.outcome == RecognitionResult::unavailable) throw Failure{unavailable};
    if (result.outcome == RecognitionResult::failed) throw Failure{"Speech recognition failed"};
    for (Segment& segment : result.segments)
        segment.text = base::valid_utf8(segment.text);
    return std::move(result.segments);
}

void Engine::warm_up() {
    const std::lock_guard lock{warm_up_mutex_};
    if (!speech_model_present(model_) || is_warm_.exchange(true)) return;
    warm_up_thread_ = std::jthread{[this] {
        try {
            transcribe_dictation(make_tone(), "cs", true);
        } catch (const std::exception&) {
            is_warm_ = false;  // the next request reports the reason
        }
    }};
}

void Engine::replace_model(const fs::path& downloaded) {
    std::error_code error;
    if (!fs::is_regular_file(fs::symlink_status(downloaded, error)))
        throw Failure{"The finished speech model is missing"};
    const std::lock_guard lock{mutex_};
    recognizer_.reset();
    is_warm_ = false;
    fs::rename(downloaded, model_, error);
    if (error) throw Failure{"Could not finish saving the speech model"};
}

void Engine::unload_if_idle(Clock::time_point now) {
    const std::lock_guard lock{mutex_};
    const bool is_in_use = recognizer_.use_count() > 1;
    if (is_in_use || !recognizer_ || now - last_use_ <= max_idle_time) return;
    recognizer_.reset();
    is_warm_ = false;
}

}  // namespace speech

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

constexpr std::chrono::minutes longest_rest{10};
constexpr std::size_t longest_draft = 25 * samples_per_second;
constexpr const char* unavailable = "Speech recognition is unavailable";

std::string supported_speech_language(std::string_view code) {
    return base::is_language(code) ? std::string{code} : "";
}

const char* module_for_this_processor() {
#ifdef __x86_64__
    for (const bool is_there : {__builtin_cpu_supports("avx2") != 0, __builtin_cpu_supports("fma") != 0,
                                __builtin_cpu_supports("bmi2") != 0}) {
        if (!is_there) return "tavrel-speech-old.so";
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

Engine::Engine(fs::path model, LoadRecogniser load) : model_(std::move(model)), load_(std::move(load)) {}

std::unique_ptr<Recogniser> Engine::load_whisper(const fs::path& model) {
    static const auto open = base::or_say(unavailable, [] {
        return reinterpret_cast<OpenModel>(platform::open_module(module_for_this_processor(), module_symbol));
    });
    return std::unique_ptr<Recogniser>{open(model.c_str())};
}

std::string Engine::transcribe_dictation(Sound sound, std::string_view language, bool draft,
                                         const std::stop_token& stop) {
    return write_down(speaking_, sound,
                      {.language = supported_speech_language(language), .draft = draft, .stop = stop});
}

std::string Engine::transcribe_patiently(Sound sound, std::string_view language,
                                         const std::function<void(double done)>& progress,
                                         const std::stop_token& stop) {
    return write_down(long_work_, sound,
                      {.language = supported_speech_language(language), .progress = progress, .stop = stop});
}

std::string Engine::write_down(base::FairMutex& line, Sound sound, Wish wish) {
    if (!may_hold_speech(sound)) return {};
    const std::vector<float> spoken = shorten_pauses(sound);
    wish.draft = wish.draft && spoken.size() < longest_draft;
    std::string text;
    for (const Segment& segment : listen(line, spoken, wish))
        text += segment.text;
    return clean_dictation_text(text);
}

std::vector<Segment> Engine::transcribe_captions(Sound sound, std::string_view language,
                                                 const std::stop_token& stop) {
    require_speech_model();
    if (!may_hold_speech(sound)) return {};
    std::vector<Segment> words = listen(
        long_work_, sound, {.language = supported_speech_language(language), .words = true, .stop = stop});
    for (Segment& word : words)
        word.text = fix_misheard_product_name(word.text);
    return words;
}

void Engine::require_speech_model() const {
    if (!speech_model_present(model_))
        throw Failure{"Automatic captions need the speech model: turn on dictation in Settings first"};
}

std::shared_ptr<Recogniser> Engine::load() {
    const std::lock_guard held{mutex_};
    if (!recogniser_) recogniser_ = load_(model_);
    if (!recogniser_)
        throw Failure{"Could not load the speech model. Download it again in the dictation help."};
    last_use_ = Clock::now();
    return recogniser_;
}

std::vector<Segment> Engine::listen(base::FairMutex& line, Sound sound, const Wish& wish) {
    const std::lock_guard turn{line};
    Heard heard = load()->listen(sound, wish);
    if (heard.outcome == Heard::unavailable) throw Failure{unavailable};
    if (heard.outcome == Heard::failed) throw Failure{"Speech recognition failed"};
    for (Segment& segment : heard.segments)
        segment.text = base::valid_utf8(segment.text);
    return std::move(heard.segments);
}

void Engine::warm_up() {
    const std::lock_guard held{warming_mutex_};
    if (!speech_model_present(model_) || is_warm_.exchange(true)) return;
    warming_ = std::jthread{[this] {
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
    const std::lock_guard held{mutex_};
    recogniser_.reset();
    is_warm_ = false;
    fs::rename(downloaded, model_, error);
    if (error) throw Failure{"Could not finish saving the speech model"};
}

void Engine::rest(Clock::time_point now) {
    const std::lock_guard held{mutex_};
    const bool is_in_use = recogniser_.use_count() > 1;
    if (is_in_use || !recogniser_ || now - last_use_ <= longest_rest) return;
    recogniser_.reset();
    is_warm_ = false;
}

}  // namespace speech

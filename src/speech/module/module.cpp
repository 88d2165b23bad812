#include "speech/module/module.h"

#include <algorithm>
#include <thread>
#include <whisper.h>

namespace {

using speech::RecognitionOptions;
using speech::RecognitionResult;

constexpr int max_threads = 8;

template <auto release>
struct Release {
    void operator()(auto* object) const { release(object); }
};
using Context = std::unique_ptr<whisper_context, Release<whisper_free>>;
using State = std::unique_ptr<whisper_state, Release<whisper_free_state>>;

int count_threads() {
    const int processors = static_cast<int>(std::thread::hardware_concurrency());
    return processors == 0 ? 4 : std::min(processors, max_threads);
}

// Returns how much audio context the model evaluates: 50 positions a second, and some more after the end.
int context_of(speech::Sound sound, int max_positions) {
    return std::min(static_cast<int>(sound.size() * 50 / speech::samples_per_second) + 64, max_positions);
}

whisper_full_params parameters_of(const RecognitionOptions& options) {
    whisper_full_params parameters = whisper_full_default_params(WHISPER_SAMPLING_GREEDY);
    parameters.greedy.best_of = 1;
    parameters.language = options.language.empty() ? nullptr : options.language.c_str();
    parameters.n_threads = count_threads();
    parameters.print_special = parameters.print_progress = false;
    parameters.print_realtime = parameters.print_timestamps = false;
    parameters.suppress_blank = true;
    if (options.words) {
        parameters.token_timestamps = parameters.split_on_word = true;
        parameters.max_len = 1;
    }
    if (options.progress) {
        parameters.progress_callback = [](whisper_context*, whisper_state*, int percent, void* data) {
            static_cast<const RecognitionOptions*>(data)->progress(percent / 100.0);
        };
        parameters.progress_callback_user_data = const_cast<RecognitionOptions*>(&options);
    }
    parameters.abort_callback = [](void* data) {
        return static_cast<const RecognitionOptions*>(data)->stop.stop_requested();
    };
    parameters.abort_callback_user_data = const_cast<RecognitionOptions*>(&options);
    return parameters;
}

class Whisper : public speech::Recognizer {
  public:
    explicit Whisper(Context context) : context_(std::move(context)) {}

    RecognitionResult recognize(speech::Sound sound, const RecognitionOptions& options) override {
        try {
            const State state{whisper_init_state(context_.get())};
            if (!state) return {RecognitionResult::unavailable, {}};
            whisper_full_params parameters = parameters_of(options);
            if (options.draft) parameters.audio_ctx = context_of(sound, whisper_n_audio_ctx(context_.get()));
            if (whisper_full_with_state(context_.get(), state.get(), parameters, sound.data(),
                                        static_cast<int>(sound.size())) != 0)
                return {RecognitionResult::failed, {}};
            return {RecognitionResult::recognized, segments_of(state.get())};
        } catch (...) {
            return {RecognitionResult::failed, {}};
        }
    }

  private:
    static std::vector<speech::Segment> segments_of(whisper_state* state) {
        std::vector<speech::Segment> segments;
        for (int i = 0; i < whisper_full_n_segments_from_state(state); ++i) {
            const char* const text = whisper_full_get_segment_text_from_state(state, i);
            if (!text) continue;
            segments.push_back({text, whisper_full_get_segment_t0_from_state(state, i) / 100.0,
                                whisper_full_get_segment_t1_from_state(state, i) / 100.0});
        }
        return segments;
    }

    Context context_;
};

}  // namespace

// Catches everything, since whisper.cpp throws unknown types for some invalid files.
extern "C" __attribute__((visibility("default"))) speech::Recognizer* tavrel_open_speech_model(
    const char* model) {
    try {
        whisper_log_set([](ggml_log_level, const char*, void*) {}, nullptr);
        whisper_context_params parameters = whisper_context_default_params();
        parameters.use_gpu = true;
        parameters.flash_attn = false;
        Context context{whisper_init_from_file_with_params_no_state(model, parameters)};
        return context ? new Whisper{std::move(context)} : nullptr;
    } catch (...) {
        return nullptr;
    }
}

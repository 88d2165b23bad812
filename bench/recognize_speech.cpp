// Measures speech recognition, and reading a recording without it. recognize_speech FOLDER RECORDING MODEL,
// with a new folder; the model may be a small one or have no weights.
#include <cmath>

#include "measure.h"
#include "speech/audio_track.h"
#include "speech/engine.h"

int main(int count, char** arguments) {
    if (count != 4) return std::puts("recognize_speech FOLDER RECORDING MODEL"), 2;
    const std::filesystem::path folder = arguments[1];
    bench::use_home_in(folder);

    long peak_memory = 0;
    double seconds = 0;
    const double reading = bench::milliseconds([&] {
        seconds = speech::read_recording_audio(folder, arguments[2], {}, [&](const speech::Piece&) {
            peak_memory = std::max(peak_memory, bench::memory_in_megabytes());
        });
    });
    std::printf("%.0f minutes of sound, at most %ld MB of memory\n", seconds / 60, peak_memory);
    bench::print("reading them", reading);

    std::vector<float> clip(5 * speech::samples_per_second);
    for (std::size_t i = 0; i < clip.size(); ++i)
        clip[i] = i / 1600 % 2 ? 0 : 0.3F * std::sin(0.05F * static_cast<float>(i));
    speech::Engine engine{arguments[3]};
    bench::print("loading the model, with the first draft",
                 bench::milliseconds([&] { engine.transcribe_dictation(clip, "en", true); }));
    std::vector<double> drafts;
    std::vector<double> texts;
    for (int i = 0; i < 5; ++i) {
        drafts.push_back(bench::milliseconds([&] { engine.transcribe_dictation(clip, "en", true); }));
        texts.push_back(bench::milliseconds([&] { engine.transcribe_dictation(clip, "en"); }));
    }
    bench::print("first words of five seconds", drafts);
    bench::print("their text", texts);
}

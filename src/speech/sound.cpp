#include "speech/sound.h"

#include <algorithm>
#include <cmath>

namespace speech {

namespace {

constexpr std::size_t min_size = samples_per_second / 4;
constexpr std::size_t window = samples_per_second / 20;
constexpr double speech_level = 0.02;

constexpr std::size_t frame = samples_per_second / 50;
constexpr std::size_t max_pause = 25;  // frames
constexpr double min_noise_ratio = 3;
constexpr double min_threshold = 0.01;

double loudness(Sound sound) {
    double energy = 0;
    for (const float sample : sound)
        energy += static_cast<double>(sample) * sample;
    return std::sqrt(energy / static_cast<double>(sound.size()));
}

std::vector<Sound> split(Sound sound, std::size_t size) {
    std::vector<Sound> parts;
    for (std::size_t at = 0; at < sound.size(); at += size)
        parts.push_back(sound.subspan(at, std::min(size, sound.size() - at)));
    return parts;
}

}  // namespace

bool may_contain_speech(Sound sound) {
    return sound.size() >= min_size && std::ranges::any_of(split(sound, window), [](Sound part) {
               return loudness(part) > speech_level;
           });
}

std::vector<float> shorten_pauses(Sound sound) {
    const std::vector<Sound> frames = split(sound, frame);
    std::vector<double> levels;
    for (const Sound part : frames)
        levels.push_back(loudness(part));
    std::vector<double> sorted = levels;
    const auto noise = sorted.begin() + static_cast<std::ptrdiff_t>(sorted.size() / 10);
    std::ranges::nth_element(sorted, noise);
    const double threshold = std::max(min_noise_ratio * *noise, min_threshold);

    std::vector<float> shortened;
    shortened.reserve(sound.size());
    std::size_t quiet = 0;
    for (std::size_t i = 0; i < frames.size(); ++i) {
        quiet = levels[i] < threshold ? quiet + 1 : 0;
        if (quiet <= max_pause) shortened.insert(shortened.end(), frames[i].begin(), frames[i].end());
    }
    return shortened;
}

}  // namespace speech

#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "speech/recognizer.h"

namespace speech {

inline constexpr const char* recording_too_long =
    "The recording is longer than three hours. Split it into shorter parts.";

// Converts audio with any sample rate and number of channels to Sound, in pieces of five minutes.
class Resampler {
  public:
    // `on_piece` receives each full piece and the number of all samples so far.
    using OnPiece = std::function<void(Sound piece, std::uint64_t total)>;
    Resampler(int rate, int channels, OnPiece on_piece);

    void add(std::span<const float> frames);  // complete frames with interleaved channels
    std::uint64_t finish();                   // passes on the rest and returns the number of all samples

    static constexpr std::size_t piece_size = 300 * samples_per_second;
    static constexpr std::uint64_t max_samples = std::uint64_t{3} * 3600 * samples_per_second;

  private:
    void add_frame(float value);
    void add_sample(float value);
    void flush_piece();

    const std::size_t channels_;
    const double step_;
    const OnPiece on_piece_;
    std::vector<float> piece_;
    std::uint64_t total_ = 0;
    double next_ = 0;  // position of the next sample, in frames of the input
    double frame_ = 0;
    float previous_ = 0;
};

}  // namespace speech

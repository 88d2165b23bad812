#include "speech/resampler.h"

#include <algorithm>
#include <cmath>

#include "base/failure.h"

namespace speech {

Resampler::Resampler(int rate, int channels, OnPiece on_piece)
    : channels_(static_cast<std::size_t>(std::max(channels, 1))),
      step_(static_cast<double>(rate) / samples_per_second),
      on_piece_(std::move(on_piece)) {
    piece_.reserve(piece_size);
}

void Resampler::add(std::span<const float> frames) {
    const auto channels = static_cast<float>(channels_);
    for (std::size_t at = 0; at + channels_ <= frames.size(); at += channels_) {
        float sum = 0;
        for (const float sample : frames.subspan(at, channels_))
            sum += sample;
        const float value = sum / channels;
        add_frame(std::isfinite(value) ? value : 0);
    }
}

// Interpolates the samples up to this frame between the previous one and it.
void Resampler::add_frame(float value) {
    for (; next_ <= frame_; next_ += step_) {
        const auto share = static_cast<float>(std::clamp(next_ - (frame_ - 1), 0.0, 1.0));
        add_sample(previous_ + share * (value - previous_));
    }
    ++frame_;
    previous_ = value;
}

void Resampler::add_sample(float value) {
    piece_.push_back(value);
    ++total_;
    if (piece_.size() == piece_size) flush_piece();
    if (total_ >= max_samples) throw Failure{recording_too_long};
}

void Resampler::flush_piece() {
    on_piece_(piece_, total_);
    piece_.clear();
}

std::uint64_t Resampler::finish() {
    if (!piece_.empty()) flush_piece();
    return total_;
}

}  // namespace speech

#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <span>
#include <stop_token>
#include <string>
#include <vector>

namespace speech {

// Mono audio at 16 kHz, with samples from -1 to 1.
using Sound = std::span<const float>;
inline constexpr int samples_per_second = 16'000;

struct Segment {
    std::string text;  // words begin with their space
    double start = 0;  // seconds
    double end = 0;
};

struct Wish {
    std::string language;  // "cs"; detected if empty
    bool words = false;    // returns each word as a segment of its own
    // For a preview while the user speaks: the work is proportional to the length of the clip, but there are
    // more mistakes.
    bool draft = false;
    // Called before each half minute of audio with the completed share.
    std::function<void(double done)> progress;
    std::stop_token stop{};  // listen() fails soon after a stop
};

struct Heard {
    enum Outcome { heard, unavailable, failed } outcome = heard;
    std::vector<Segment> segments;
};

// A loaded speech recognition model. It never throws.
class Recogniser {
  public:
    virtual ~Recogniser() = default;
    virtual Heard listen(Sound sound, const Wish& wish) = 0;
};

// Returns null if the file isn't a model.
using LoadRecogniser = std::function<std::unique_ptr<Recogniser>(const std::filesystem::path& model)>;

}  // namespace speech

#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <span>
#include <stop_token>
#include <string>
#include <vector>

namespace speech {

// One channel, 16,000 samples a second, from -1 to 1.
using Sound = std::span<const float>;
inline constexpr int samples_per_second = 16'000;

struct Segment {
    std::string text;  // words begin with their space
    double start = 0;  // seconds
    double end = 0;
};

struct Wish {
    std::string language;  // "cs"; empty: it is found out
    bool words = false;    // each word a segment of its own, with its times
    // For the first words while somebody speaks: as much work as the clip is long, and some more mistakes.
    bool draft = false;
    // Called before each half minute of sound with the share that is done.
    std::function<void(double done)> progress;
    std::stop_token stop{};  // fails soon after
};

struct Heard {
    enum Outcome { heard, unavailable, failed } outcome = heard;
    std::vector<Segment> segments;
};

// A loaded model that makes text of sound. It never throws.
class Recogniser {
  public:
    virtual ~Recogniser() = default;
    virtual Heard listen(Sound sound, const Wish& wish) = 0;
};

// Nothing when the file is no model.
using LoadRecogniser = std::function<std::unique_ptr<Recogniser>(const std::filesystem::path& model)>;

}  // namespace speech

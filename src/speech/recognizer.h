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

struct RecognitionOptions {
    std::string language;  // "cs"; detected if empty
    bool words = false;    // returns each word as a segment of its own
    // For a preview while the user speaks: the work is proportional to the length of the clip, but there are
    // more mistakes.
    bool draft = false;
    // Called before each half minute of audio with the completed share.
    std::function<void(double done)> progress;
    std::stop_token stop{};  // recognize() fails soon after a stop
};

struct RecognitionResult {
    enum Outcome { recognized, unavailable, failed } outcome = recognized;
    std::vector<Segment> segments;
};

// A loaded speech recognition model. It never throws.
class Recognizer {
  public:
    virtual ~Recognizer() = default;
    virtual RecognitionResult recognize(Sound sound, const RecognitionOptions& options) = 0;
};

// Returns null if the file isn't a model.
using LoadRecognizer = std::function<std::unique_ptr<Recognizer>(const std::filesystem::path& model)>;

}  // namespace speech

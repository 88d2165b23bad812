#pragma once

#include <atomic>
#include <filesystem>
#include <functional>

#include "speech/recognizer.h"

namespace speech {

// Five minutes of a recording; the last piece is shorter.
struct Piece {
    Sound sound;
    double end = 0;     // seconds from the recording's beginning
    double length = 0;  // of the whole recording according to the file, 0 if unknown
};

// Decodes the first audio track of a recording or video and passes it on in pieces, so that its length
// doesn't affect memory use. Returns the length in seconds. The decoder runs in a sandbox. Damaged parts are
// skipped. Fails with a message that tells the user what to do, after a stop, and if `on_piece` fails.
double read_recording_audio(const std::filesystem::path& profile, const std::filesystem::path& recording,
                            const std::stop_token& stop, const std::function<void(const Piece&)>& on_piece);

}  // namespace speech

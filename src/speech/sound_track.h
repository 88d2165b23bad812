#pragma once

#include <atomic>
#include <filesystem>
#include <functional>

#include "speech/recogniser.h"

namespace speech {

// Five minutes of a recording; the last piece is shorter.
struct Piece {
    Sound sound;
    double end = 0;     // seconds from the recording's beginning
    double length = 0;  // of the whole recording, as the file tells it; 0: it does not
};

// Reads the first sound track of a recording or video and hands it on while it is read, so that a day of it
// takes no more memory than a minute. Gives its length in seconds. What the file holds is decoded where it
// can reach nothing else. Broken places are left out; fails with the sentence that says what the person can
// do, at a stop, and with what `take` fails with.
double read_recording_audio(const std::filesystem::path& profile, const std::filesystem::path& recording,
                            const std::stop_token& stop, const std::function<void(const Piece&)>& take);

}  // namespace speech

#pragma once

#include <vector>

#include "speech/recognizer.h"

namespace speech {

// Whether the audio may contain speech. Silence and very short clips never reach the recognizer.
bool may_contain_speech(Sound sound);

// Returns the audio with longer pauses cut to half a second.
std::vector<float> shorten_pauses(Sound sound);

}  // namespace speech

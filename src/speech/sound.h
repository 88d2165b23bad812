#pragma once

#include <vector>

#include "speech/recogniser.h"

namespace speech {

// Whether anything in it may be speech. What is too short or silent never reaches the recogniser.
bool may_hold_speech(Sound sound);

// The same with half a second left of each longer pause.
std::vector<float> shorten_pauses(Sound sound);

}  // namespace speech

#pragma once

#include "speech/recogniser.h"

namespace speech {

// The one thing that the module for speech does. The caller owns what it gets; null when the file is no
// model.
using OpenModel = Recogniser* (*)(const char* model);
inline constexpr const char* module_symbol = "tavrel_open_speech_model";

}  // namespace speech

#pragma once

#include "speech/recognizer.h"

namespace speech {

// The only function of the speech module. The caller owns the returned object; null if the file isn't a
// model.
using OpenModel = Recognizer* (*)(const char* model);
inline constexpr const char* module_symbol = "tavrel_open_speech_model";

}  // namespace speech

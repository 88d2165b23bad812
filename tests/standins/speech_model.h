#pragma once

#include <string>
#include <string_view>

namespace standins {

// The program downloads and accepts these bytes as the model that understands speech, and no others.
void choose_speech_model(std::string_view bytes);

// The same for a program that the test starts, as the value of its environment variable
// TAVREL_TEST_SPEECH_MODEL. Only programs that were built for tests read it.
std::string speech_model_choice();

}  // namespace standins

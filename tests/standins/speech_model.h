#pragma once

#include <string>
#include <string_view>

namespace standins {

// Makes the program download and accept these bytes as the speech model, and no others.
void choose_speech_model(std::string_view bytes);

// Returns the chosen model for a program that the test starts, as the value of its environment variable
// TAVREL_TEST_SPEECH_MODEL. Only programs that were built for tests read it.
std::string speech_model_choice();

}  // namespace standins

#include "standins/speech_model.h"

#include <cstdlib>
#include <sstream>

#include "base/ids.h"
#include "speech/model.h"

namespace standins {

namespace {

speech::Model& choice() {
    static speech::Model model = [] {
        speech::Model given{.path = "/speech-model.bin"};
        const char* const text = std::getenv("TAVREL_TEST_SPEECH_MODEL");
        std::istringstream{text ? text : ""} >> given.size >> given.sha256;
        return given;
    }();
    return model;
}

}  // namespace

void choose_speech_model(std::string_view bytes) {
    choice().size = bytes.size();
    choice().sha256 = base::sha256_hex(bytes);
}

std::string speech_model_choice() {
    return std::to_string(choice().size) + " " + choice().sha256;
}

}  // namespace standins

namespace speech {

const Model& chosen_model() {
    return standins::choice();
}

}  // namespace speech

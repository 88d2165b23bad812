#include "speech/model.h"

namespace speech {

// In a file of its own, so that test programs can link another definition.
const Model& chosen_model() {
    static const Model model{
        .path = "/ggerganov/whisper.cpp/resolve/main/ggml-large-v3-turbo-q5_0.bin",
        .size = 574'041'195,
        .sha256 = "394221709cd5ad1f40c46e6031ca61bce88931e6e088c188294c6d5a55ffa7e2",
    };
    return model;
}

}  // namespace speech

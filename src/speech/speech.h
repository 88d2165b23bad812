#pragma once

#include "speech/engine.h"
#include "speech/model.h"
#include "speech/recording.h"

namespace speech {

// The speech recognition services of this program.
struct Speech {
    // `shared` is the folder with all profiles of the user.
    Speech(const std::filesystem::path& shared, const std::filesystem::path& profile,
           const base::Events& events)
        : engine(shared / "speech" / std::filesystem::path{chosen_model().path}.filename()),
          download(engine, events),
          recordings(engine, profile, events) {}

    Engine engine;
    Download download;
    Recordings recordings;
};

}  // namespace speech

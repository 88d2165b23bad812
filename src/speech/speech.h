#pragma once

#include "speech/engine.h"
#include "speech/model.h"
#include "speech/recording.h"

namespace speech {

// All that makes text of speech in this program.
struct Speech {
    // `shared` is the folder of all the person's profiles.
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

#pragma once

#include <filesystem>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>

#include "base/events.h"

namespace speech {

class Engine;

// A recording becomes a text file, one at a time and beside everything else.
class Recordings {
  public:
    Recordings(Engine& engine, std::filesystem::path profile, base::Events events)
        : engine_(engine), profile_(std::move(profile)), events_(std::move(events)) {}

    // Takes about half the recording's time on a good computer. Gives {path, seconds, words} of the text, and
    // tells the page meanwhile how far it is.
    Json transcribe(const std::string& recording, const std::string& language);

    void stop();  // nothing of it is kept then

  private:
    Json write_down(const std::string& recording, const std::string& language, const std::stop_token& stop);

    Engine& engine_;
    const std::filesystem::path profile_;
    const base::Events events_;
    std::mutex mutex_;
    std::optional<std::stop_source> under_way_;
};

}  // namespace speech

#pragma once

#include <atomic>
#include <filesystem>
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

    // Ends it after the five minutes that are being written down; then nothing of it is kept.
    void stop() { is_stopping_ = true; }

  private:
    Json write_down(const std::string& recording, const std::string& language);

    Engine& engine_;
    const std::filesystem::path profile_;
    const base::Events events_;
    std::atomic<bool> is_busy_ = false;
    std::atomic<bool> is_stopping_ = false;
};

}  // namespace speech

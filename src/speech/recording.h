#pragma once

#include <filesystem>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>

#include "base/events.h"

namespace speech {

class Engine;

// Converts recordings to text files, one at a time and with low priority.
class Recordings {
  public:
    Recordings(Engine& engine, std::filesystem::path profile, base::Events events)
        : engine_(engine), profile_(std::move(profile)), events_(std::move(events)) {}

    // Takes about half the length of the recording on a good computer and reports the progress to the page.
    // Returns {path, seconds, words} of the text.
    Json transcribe(const std::string& recording, const std::string& language);

    void stop();  // discards the text so far

  private:
    Json create_transcript(const std::string& recording, const std::string& language,
                           const std::stop_token& stop);

    Engine& engine_;
    const std::filesystem::path profile_;
    const base::Events events_;
    std::mutex mutex_;
    std::optional<std::stop_source> stop_source_;
};

}  // namespace speech

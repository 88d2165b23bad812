#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "base/json.h"
#include "pictures/picture.h"

// Renders videos, covers and titles with the engine (media/engine.h) as a job's options ask
// (media/video/options.h). Results appear only when complete, and sources are never changed.
namespace media {

// A piece of recognized speech, usually a word. Starts with a space if it begins one. Times are in seconds.
struct SpokenPiece {
    std::string text;
    double start = 0;
    double end = 0;
};

struct Speech {
    std::function<void()> check;  // fails with what the user must do before speech can be recognized

    // Transcribes mono audio at 16 kHz. `language` is a two-letter code, or nullopt for whatever is spoken.
    std::function<std::vector<SpokenPiece>(const std::vector<float>& sound,
                                           const std::optional<std::string>& language,
                                           const std::stop_token& stop)>
        transcribe;
};

// Context shared by everything that is rendered for one job.
struct MediaWork {
    std::filesystem::path profile;
    std::filesystem::path folder;            // parent of the engine's temporary folders; not removed here
    std::stop_token stop{};                  // a request ends the work with "Media preparation cancelled"
    std::function<void(double)> progress{};  // completed share of a video, from 0 to 1
    Speech speech{};                         // for captions

    // Transcript of the job's video. Cached, because it is the same for all output formats.
    std::optional<std::vector<SpokenPiece>> transcript{};
};

struct MediaSource {
    std::filesystem::path file;
    bool is_photo = false;
};

// Renders one video from 1 to 12 clips and photos, in their order. Returns {silenceRemovedSeconds,
// transcript: [{start, end, text}]}, each only if the options ask for it. Titles come from the option
// `slideCaptions`, one for each source, or else from `caption`.
Json run_video_pipeline(MediaWork& work, const std::vector<MediaSource>& sources, pictures::Size size,
                        const Json& options, const std::filesystem::path& target);

// Saves a frame of a video as a picture, with the title that the video would have. The option `cover` {time}
// selects the frame; without a time, it is a typical one.
void make_video_cover(MediaWork& work, const std::filesystem::path& video, pictures::Size size,
                      const Json& options, const std::filesystem::path& target);

// Adds a title to a photo, which must be a JPEG of the given size.
void caption_photo(MediaWork& work, const std::filesystem::path& photo, pictures::Size size,
                   const std::string& title, const std::filesystem::path& target);

}  // namespace media

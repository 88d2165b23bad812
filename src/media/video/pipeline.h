#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "base/json.h"
#include "pictures/picture.h"

// Videos, covers and titles, made by the engine (media/engine.h) as a job's options ask
// (media/video/options.h). What is made appears whole under its name or not at all, and no source is ever
// changed.
namespace media {

// Recognised speech: mostly a word, with a space before it when it begins one. Times are in seconds.
struct SpokenPiece {
    std::string text;
    double start = 0;
    double end = 0;
};

struct Speech {
    std::function<void()> check;  // fails with what the person has to do before speech can be recognised

    // What is said in mono sound of 16,000 samples a second. The language has two letters; none: whatever is
    // spoken.
    std::function<std::vector<SpokenPiece>(const std::vector<float>& sound,
                                           const std::optional<std::string>& language,
                                           const std::stop_token& stop)>
        transcribe;
};

// What all that is made for one job shares.
struct MediaWork {
    std::filesystem::path profile;
    std::filesystem::path folder;  // the job's own, in which the engine works; the caller removes it
    std::stop_token stop{};        // ends everything here with "Media preparation cancelled"
    std::function<void(double)> progress{};  // how much of a video is made, from 0 to 1
    Speech speech{};                         // for captions

    // What was said in the job's video: the same in all its shapes, so it is recognised once.
    std::optional<std::vector<SpokenPiece>> heard{};
};

struct MediaSource {
    std::filesystem::path file;
    bool is_photo = false;
};

// One video of 1 to 12 clips and photos in their order. Gives what is worth telling about it:
// {silenceRemovedSeconds, transcript: [{start, end, text}]}, each where it was asked for. The titles are read
// from the option `slideCaptions`, one for each source, or else `caption`.
Json run_video_pipeline(MediaWork& work, const std::vector<MediaSource>& sources, pictures::Size size,
                        const Json& options, const std::filesystem::path& target);

// A picture out of a video, at the time that the option `cover` {time} names or else a typical one, with the
// title that a video would have.
void make_video_cover(MediaWork& work, const std::filesystem::path& video, pictures::Size size,
                      const Json& options, const std::filesystem::path& target);

// The photo (a JPEG of that size) with a title on it.
void caption_photo(MediaWork& work, const std::filesystem::path& photo, pictures::Size size,
                   const std::string& title, const std::filesystem::path& target);

}  // namespace media

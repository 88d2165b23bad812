#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"

namespace media {

// FFmpeg's names of the transitions, in the order in which users see them.
inline constexpr std::string_view transition_names[] = {
    "fade",       "fadeblack",  "dissolve",   "wipeleft",    "wiperight", "slideleft",
    "slideright", "circleopen", "smoothleft", "smoothright", "zoomin"};
inline constexpr std::string_view zoom_names[] = {"none", "in", "out", "pan-left", "pan-right"};

// How a video is edited. Times are in seconds.
struct VideoEditOptions {
    struct Transition {
        std::string name;
        double duration = 0.5;
    };
    struct TrimSilence {
        double noise_db = -35;  // quieter audio counts as silence
        double min_seconds = 0.6;
    };
    struct AutoCaptions {
        bool is_karaoke = true;               // highlights the word being spoken
        std::optional<std::string> language;  // two-letter code; nullopt: whatever is spoken
    };

    std::optional<Transition> transition;  // nullopt: a plain cut
    std::string zoom = "none";             // motion of photos, one of `zoom_names`
    bool is_blurred = false;               // shows whole clips over a blurred copy of themselves
    std::optional<TrimSilence> trim_silence;
    std::optional<AutoCaptions> auto_captions;
    double focus_x = 0.5;  // point that stays visible when a clip is cropped, from 0 to 1
    double focus_y = 0.5;
    double photo_seconds = 3;
    double clip_seconds = 6;  // limit for each clip if there are several
};

// Reads the options of a job. Fails with a message that tells what is wrong.
VideoEditOptions parse_video_edit_options(const Json& options);

double read_video_number_option(const Json& options, std::string_view key, double fallback, double lowest,
                                double highest);

}  // namespace media

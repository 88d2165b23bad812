#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"

namespace media {

// The engine's own names, in the order in which people read them.
inline constexpr std::string_view transition_names[] = {
    "fade",       "fadeblack",  "dissolve",   "wipeleft",    "wiperight", "slideleft",
    "slideright", "circleopen", "smoothleft", "smoothright", "zoomin"};
inline constexpr std::string_view zoom_names[] = {"none", "in", "out", "pan-left", "pan-right"};

// How a video is cut. Times are in seconds.
struct VideoEditOptions {
    struct Transition {
        std::string name;
        double duration = 0.5;
    };
    struct TrimSilence {
        double noise_db = -35;  // what is quieter is silence
        double min_seconds = 0.6;
    };
    struct AutoCaptions {
        bool is_karaoke = true;               // the word that is being said lights up
        std::optional<std::string> language;  // two letters; none: whatever is spoken
    };

    std::optional<Transition> transition;  // none: a plain cut
    std::string zoom = "none";             // how photos move
    bool is_blurred = false;               // shows clips whole, over a blurred copy of themselves
    std::optional<TrimSilence> trim_silence;
    std::optional<AutoCaptions> auto_captions;
    double focus_x = 0.5;  // what stays in view when a clip is cropped: shares of its width and height
    double focus_y = 0.5;
    double photo_seconds = 3;
    double clip_seconds = 6;  // of each clip among several, at most
};

// Reads them out of a job's options; fails with the sentence that says what is wrong there.
VideoEditOptions parse_video_edit_options(const Json& options);

double read_video_number_option(const Json& options, std::string_view key, double fallback, double lowest,
                                double highest);

}  // namespace media

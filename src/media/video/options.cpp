#include "media/video/options.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "base/failure.h"

namespace media {

namespace {

bool is_disabled(const Json& value) {
    return value.is_null() || value == false;
}

// Returns `name` if it is one of `names`. Otherwise fails with `error_prefix` and the list of names.
std::string parse_choice(const std::string& name, std::span<const std::string_view> names,
                         const char* error_prefix) {
    if (std::ranges::find(names, name) != names.end()) return name;
    std::string message = error_prefix;
    for (const std::string_view one : names)
        message.append(one).append(one == names.back() ? "" : ", ");
    throw Failure{message};
}

std::optional<VideoEditOptions::Transition> read_transition(const Json& value) {
    if (is_disabled(value)) return std::nullopt;
    if (!value.is_string() && !value.is_object()) throw Failure{"Invalid transition option"};
    const std::string name =
        value.is_string() ? value.get<std::string>() : std::string{base::text(value, "type", "fade")};
    const double duration = read_video_number_option(value, "duration", 0.5, 0.2, 1.5);
    return {{parse_choice(name, transition_names, "Transition must be one of: "), duration}};
}

std::string read_zoom(const Json& options) {
    return parse_choice(std::string{base::text(options, "zoom", "none")}, zoom_names,
                        "Zoom must be one of: ");
}

bool read_fit(const Json& options) {
    const std::string_view fit = base::text(options, "fit", "fill");
    if (fit != "fill" && fit != "blur") throw Failure{"Fit must be fill or blur"};
    return fit == "blur";
}

std::optional<VideoEditOptions::TrimSilence> read_trim_silence(const Json& value) {
    if (is_disabled(value)) return std::nullopt;
    if (value != true && !value.is_object()) throw Failure{"Invalid trimSilence option"};
    const double noise_db = read_video_number_option(value, "noiseDb", -35, -60, -15);
    return {{noise_db, read_video_number_option(value, "minSeconds", 0.6, 0.3, 5)}};
}

std::optional<std::string> read_language(const Json& captions) {
    std::optional<std::string> language = base::optional_text(captions, "language");
    if (!language || *language == "auto") return std::nullopt;
    const auto is_letter = [](char c) { return c >= 'a' && c <= 'z'; };
    if (language->size() != 2 || !std::ranges::all_of(*language, is_letter))
        throw Failure{"Caption language must be a two-letter code such as cs or en"};
    return language;
}

std::optional<VideoEditOptions::AutoCaptions> read_auto_captions(const Json& value) {
    if (is_disabled(value)) return std::nullopt;
    if (value != true && !value.is_object()) throw Failure{"Invalid autoCaptions option"};
    const std::optional<std::string> language = read_language(value);
    const std::string_view style = base::text(value, "style", "karaoke");
    if (style != "karaoke" && style != "plain") throw Failure{"Caption style must be karaoke or plain"};
    return {{style == "karaoke", language}};
}

}  // namespace

double read_video_number_option(const Json& options, std::string_view key, double fallback, double lowest,
                                double highest) {
    const Json& value = base::member(options, key);
    if (value.is_null()) return fallback;
    if (!value.is_number()) throw Failure{"Invalid video option"};
    const auto number = value.get<double>();
    if (!std::isfinite(number) || number < lowest || number > highest)
        throw Failure{"Video option is outside the supported range"};
    return number;
}

VideoEditOptions parse_video_edit_options(const Json& options) {
    VideoEditOptions parsed;
    parsed.transition = read_transition(base::member(options, "transition"));
    parsed.zoom = read_zoom(options);
    parsed.is_blurred = read_fit(options);
    parsed.trim_silence = read_trim_silence(base::member(options, "trimSilence"));
    parsed.auto_captions = read_auto_captions(base::member(options, "autoCaptions"));
    parsed.focus_x = read_video_number_option(options, "focusX", 0.5, 0, 1);
    parsed.focus_y = read_video_number_option(options, "focusY", 0.5, 0, 1);
    parsed.photo_seconds = read_video_number_option(options, "photoSeconds", 3, 1, 10);
    parsed.clip_seconds = read_video_number_option(options, "clipSeconds", 6, 1, 60);
    return parsed;
}

}  // namespace media

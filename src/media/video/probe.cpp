#include "media/video/probe.h"

#include <algorithm>
#include <charconv>
#include <optional>

#include "base/failure.h"
#include "base/numbers.h"
#include "base/text.h"

namespace media {

namespace {

constexpr int min_large_side = 720;  // pixels of the shorter side

// Returns the seconds from text such as "00:01:05.50, start: 0.000000, bitrate: 273 kb/s".
std::optional<double> parse_duration(std::string_view text) {
    double seconds = 0;
    const auto parts = base::split(text.substr(0, text.find(',')), ':');
    if (parts.size() != 3) return std::nullopt;
    for (const std::string_view part : parts) {
        const auto number = base::parse_number<double>(part);
        if (!number) return std::nullopt;
        seconds = seconds * 60 + *number;
    }
    return seconds;
}

// Reads "… yuv420p(tv, bt709, progressive), 1920x1080 [SAR 1:1 DAR 16:9], 225 kb/s …".
pictures::Size parse_size(std::string_view stream) {
    for (const std::string_view word : base::words(stream)) {
        pictures::Size size;
        const auto [end, error] = std::from_chars(word.begin(), word.end(), size.width);
        if (error != std::errc{} || end == word.end() || *end != 'x' || size.width == 0) continue;
        std::from_chars(end + 1, word.end(), size.height);
        return size;
    }
    return {};
}

std::string choose_color_filter(std::string_view stream, pictures::Size size) {
    const auto mentions = [&](std::string_view word) { return stream.find(word) != stream.npos; };
    if (mentions("arib-std-b67") || mentions("smpte2084"))
        return "zscale=p=bt709:t=bt709:m=bt709:r=tv:npl=203";
    const bool has_others =
        mentions("bt470bg") || mentions("smpte170m") || mentions("bt2020") || mentions("(pc");
    // Without color information, large videos are assumed to use BT.709, as is common.
    const bool is_large = std::min(size.width, size.height) >= min_large_side;
    if (!has_others && (mentions("bt709") || is_large)) return "null";
    return "scale=out_color_matrix=bt709:out_range=tv";
}

}  // namespace

VideoProbe parse_probe(std::string_view report) {
    // The file's own metadata is indented further, and the output is described after the input.
    constexpr std::string_view duration = "  Duration: ";
    constexpr std::string_view stream = "  Stream #0:";
    std::optional<double> seconds;
    std::string_view picture;
    std::string_view sound;
    for (const std::string_view line : base::lines(report.substr(0, report.find("\nStream mapping:")))) {
        if (line.starts_with(duration) && !seconds) seconds = parse_duration(line.substr(duration.size()));
        if (!line.starts_with(stream)) continue;
        if (line.find(": Video: ") != line.npos && picture.empty()) picture = line;
        if (line.find(": Audio: ") != line.npos && sound.empty()) sound = line;
    }
    if (!seconds) throw Failure{"Cannot read this video's length"};
    const pictures::Size size = parse_size(picture);
    return {*seconds, !sound.empty() && sound.find(": Audio: none") == sound.npos, size,
            choose_color_filter(picture, size)};
}

}  // namespace media

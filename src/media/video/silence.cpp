#include "media/video/silence.h"

#include <algorithm>
#include <fmt/format.h>
#include <optional>

#include "base/numbers.h"
#include "base/text.h"

namespace media {

namespace {

constexpr double padding = 0.15;
constexpr double min_cut = 0.05;
constexpr double min_kept_span = 0.25;

std::optional<double> read_number_after_marker(std::string_view line, std::string_view marker) {
    const std::size_t offset = line.find(marker);
    if (offset == line.npos) return std::nullopt;
    const auto pieces = base::words(line.substr(offset + marker.size()));
    if (pieces.empty()) return std::nullopt;
    const std::string_view piece = pieces.front().substr(0, pieces.front().find('|'));
    return base::parse_number<double>(piece);
}

std::string build_pad_labels(std::string_view prefix, std::size_t count) {
    std::string labels;
    for (std::size_t i = 0; i < count; ++i)
        labels += fmt::format("[{}{}]", prefix, i);
    return labels;
}

}  // namespace

std::vector<TimeSpan> parse_silence_log(std::string_view log, double duration) {
    std::vector<TimeSpan> silences;
    std::optional<double> open;
    const auto close = [&](double end) {
        if (open && end > *open) silences.push_back({*open, end});
        open.reset();
    };
    for (const std::string_view line : base::lines(log)) {
        // The report also contains the file's own metadata.
        if (!line.starts_with("[silencedetect")) continue;
        if (const auto start = read_number_after_marker(line, "silence_start:"))
            open = std::max(0.0, *start);
        else if (const auto end = read_number_after_marker(line, "silence_end:"))
            close(std::min(*end, duration));
    }
    close(duration);
    return silences;
}

std::vector<TimeSpan> compute_kept_spans(const std::vector<TimeSpan>& silences, double duration) {
    std::vector<TimeSpan> kept_spans;
    double position = 0;
    const auto keep_until = [&](double end) {
        if (end - position >= min_kept_span) kept_spans.push_back({position, end});
    };
    for (const auto& [start, end] : silences) {
        const double cut_start = std::min(start + padding, end);
        const double cut_end = std::max(end - padding, cut_start);
        if (cut_end - cut_start < min_cut) continue;
        keep_until(cut_start);
        position = cut_end;
    }
    keep_until(duration);
    return kept_spans;
}

std::string build_cut_and_join_graph(const std::vector<TimeSpan>& spans) {
    const std::size_t count = spans.size();
    std::string graph = count == 1
                            ? "[0:v]null[sv0];[0:a]anull[sa0];"
                            : fmt::format("[0:v]split={0}{1};[0:a]asplit={0}{2};", count,
                                          build_pad_labels("sv", count), build_pad_labels("sa", count));
    for (std::size_t i = 0; i < count; ++i)
        graph += fmt::format(
            "[sv{0}]trim=start={1}:end={2},setpts=PTS-STARTPTS[v{0}];"
            "[sa{0}]atrim=start={1}:end={2},asetpts=PTS-STARTPTS[a{0}];",
            i, format_seconds(spans[i].start), format_seconds(spans[i].end));
    for (std::size_t i = 0; i < count; ++i)
        graph += fmt::format("[v{0}][a{0}]", i);
    return graph + fmt::format("concat=n={}:v=1:a=1[cv][ca]", count);
}

}  // namespace media

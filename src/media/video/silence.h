#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "media/video/filters.h"

// Which parts of a video stay when its silences go.
namespace media {

// The silences that the engine reported.
std::vector<TimeSpan> parse_silence_log(std::string_view log, double duration);

// What remains, with a breath of silence around each cut.
std::vector<TimeSpan> compute_kept_spans(const std::vector<TimeSpan>& silences, double duration);

// Joins these parts of the first input: the picture as [cv], the sound as [ca].
std::string build_cut_and_join_graph(const std::vector<TimeSpan>& spans);

}  // namespace media

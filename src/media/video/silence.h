#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "media/video/filters.h"

// Finds the parts of a video that remain when its silences are removed.
namespace media {

// Returns the silences that the engine has reported.
std::vector<TimeSpan> parse_silence_log(std::string_view log, double duration);

// Returns the parts to keep, with a short pause at each cut.
std::vector<TimeSpan> compute_kept_spans(const std::vector<TimeSpan>& silences, double duration);

// Returns the filter graph that joins these parts of the first input: the picture as [cv], the audio as [ca].
std::string build_cut_and_join_graph(const std::vector<TimeSpan>& spans);

}  // namespace media

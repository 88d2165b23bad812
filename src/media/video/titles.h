#pragma once

#include <optional>
#include <string>
#include <vector>

#include "media/video/engine_session.h"
#include "media/video/filters.h"

// Titles from a job's options, drawn near the upper edge of the picture.
namespace media {

struct Title {
    std::string text;              // never empty
    std::optional<TimeSpan> span;  // nullopt: all the time
};

// Returns the titles of a video whose segments are visible at these times: one per segment, or one for all.
std::vector<Title> read_slide_captions(const Json& options, const std::vector<TimeSpan>& segment_times);

// Breaks the title into lines that fit into the picture.
std::string wrap_title(std::string_view title, pictures::Size size);

// Returns the filters that draw the titles, each preceded by a comma.
std::string build_title_filters(EngineSession& engine, const std::vector<Title>& titles, pictures::Size size);

}  // namespace media

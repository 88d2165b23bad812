#pragma once

#include <optional>
#include <string>
#include <vector>

#include "media/video/filters.h"
#include "media/video/studio.h"

// Titles that people write, near the upper edge of the picture.
namespace media {

struct Title {
    std::string text;               // never empty
    std::optional<TimeSpan> shown;  // none: all the time
};

// Those of a video whose pieces are shown at these times: one for each piece, or one for all of it.
std::vector<Title> read_slide_captions(const Json& options, const std::vector<TimeSpan>& pieces);

// Breaks the title into lines that fit into the picture.
std::string wrap_title(std::string_view title, pictures::Size size);

// The filters that draw them, each behind a comma.
std::string draw_titles(Studio& studio, const std::vector<Title>& titles, pictures::Size size);

}  // namespace media

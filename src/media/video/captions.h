#pragma once

#include <string>
#include <vector>

#include "media/video/pipeline.h"

// Captions: the speech of a video as text in the picture.
namespace media {

struct CaptionWord {
    std::string text;
    double start = 0;
    double end = 0;
};

std::string format_script_time(double seconds);  // "0:01:02.50"

std::vector<CaptionWord> build_caption_words(const std::vector<SpokenPiece>& pieces);

// Returns a subtitle script for the engine. With `is_karaoke`, the word being spoken is highlighted.
std::string build_caption_subtitle_script(const std::vector<CaptionWord>& words, pictures::Size size,
                                          bool is_karaoke);

}  // namespace media

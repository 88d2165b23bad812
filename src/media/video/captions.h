#pragma once

#include <string>
#include <vector>

#include "media/video/pipeline.h"

// What is said in a video, as words on the screen.
namespace media {

struct CaptionWord {
    std::string text;
    double start = 0;
    double end = 0;
};

std::string write_script_time(double seconds);  // "0:01:02.50"

std::vector<CaptionWord> build_caption_words(const std::vector<SpokenPiece>& pieces);

// A subtitle script that the engine draws; in karaoke the word that is being said lights up.
std::string build_caption_subtitle_script(const std::vector<CaptionWord>& words, pictures::Size size,
                                          bool is_karaoke);

}  // namespace media

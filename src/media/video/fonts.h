#pragma once

// System fonts for titles and captions. Confined programs can read them.
namespace media {

inline constexpr const char* fonts_folder = "/usr/share/fonts/truetype/open-sans";
inline constexpr const char* title_font = "/usr/share/fonts/truetype/open-sans/OpenSans-Regular.ttf";
inline constexpr const char* caption_font = "Open Sans";

}  // namespace media

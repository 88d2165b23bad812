#pragma once

#include <string>
#include <string_view>

namespace base {

// Replaces line separators and control characters with U+FFFD. File names may contain them, but lists of
// names are read line by line.
std::string to_single_line(std::string_view name);

// Cleans text that the user typed: trims it, removes control characters and keeps at most `max_characters`.
// `keep_line_breaks` keeps line feeds.
std::string sanitize_input(std::string_view text, std::size_t max_characters, bool keep_line_breaks = false);

}  // namespace base

#pragma once

#include <string>
#include <string_view>

namespace base {

// Replaces line separators and control characters with U+FFFD. File names may contain them, but lists of
// names are read line by line.
std::string on_one_line(std::string_view name);

// Cleans text that the user typed: trims it, removes control characters and keeps at most `most` characters.
// `with_lines` keeps line feeds.
std::string typed_text(std::string_view text, std::size_t most, bool with_lines = false);

}  // namespace base

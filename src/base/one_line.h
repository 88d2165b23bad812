#pragma once

#include <string>
#include <string_view>

namespace base {

// What begins a new line or steers a terminal becomes U+FFFD. A file's name may hold all of that, and lists
// of names are read line by line.
std::string on_one_line(std::string_view name);

// What somebody typed: nothing but spaces at the ends goes, and so do control characters; at most that many
// characters stay.
std::string typed_text(std::string_view text, std::size_t most, bool with_lines = false);

}  // namespace base

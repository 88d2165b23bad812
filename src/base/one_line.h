#pragma once

#include <string>
#include <string_view>

namespace base {

// What begins a new line or steers a terminal becomes U+FFFD. A file's name may hold all of that, and lists
// of names are read line by line.
std::string on_one_line(std::string_view name);

}  // namespace base

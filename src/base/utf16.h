#pragma once

#include <string>
#include <string_view>

namespace base {

// Converts UTF-16 to UTF-8. Unpaired surrogates and an incomplete last unit become U+FFFD.
std::string from_utf16(std::string_view bytes, bool big_endian = false);

}  // namespace base

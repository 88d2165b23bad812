#pragma once

#include <string>
#include <string_view>

namespace base {

// What is no character becomes U+FFFD.
std::string from_utf16(std::string_view bytes, bool big_endian = false);

}  // namespace base

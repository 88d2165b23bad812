#pragma once

#include <string>
#include <string_view>

// Texts from the web, in whatever character set they were written. Never fails: what cannot be read becomes
// U+FFFD.
namespace net {

std::string decode_page(std::string_view bytes, std::string_view content_type);
std::string decode_feed(std::string_view bytes, std::string_view content_type);

}  // namespace net

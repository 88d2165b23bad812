#pragma once

#include <string>
#include <string_view>

// Texts from the web, in whatever character set they were written. Never fails: what cannot be read becomes
// U+FFFD.
namespace net {

// Nothing, or a label that nobody knows: UTF-8, else windows-1250.
std::string decode_text(std::string_view bytes, std::string_view label);
std::string decode_page(std::string_view bytes, std::string_view content_type);
std::string decode_feed(std::string_view bytes, std::string_view content_type);

}  // namespace net

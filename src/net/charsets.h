#pragma once

#include <string>
#include <string_view>

// Converts text from the web to UTF-8, whatever its charset. Never fails: undecodable bytes become U+FFFD.
namespace net {

// Without a known label, the text is read as UTF-8 if it is valid, otherwise as windows-1250.
std::string decode_text(std::string_view bytes, std::string_view label);
std::string decode_page(std::string_view bytes, std::string_view content_type);
std::string decode_feed(std::string_view bytes, std::string_view content_type);

}  // namespace net

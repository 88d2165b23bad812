#pragma once

#include <string>
#include <string_view>

// Extracts the readable text of a web page, even if malformed. Takes decoded text (net/charsets.h).
namespace net {

// Returns the visible lines, with tabs between table cells. Leaves out comments and scripts.
std::string html_text(std::string_view page);

// Decodes character references in a title or an address: "&uuml;" becomes "ü".
std::string decode_html_entities(std::string_view text);

}  // namespace net

#pragma once

#include <string>
#include <string_view>

// What a page says, as a person reads it, however it is written. Takes decoded text (net/charsets.h).
namespace net {

// Its lines, with tabs between the cells of a row. Comments, scripts and hidden text are none of it.
std::string html_text(std::string_view page);

// "&uuml;" as "ü", in a title or an address.
std::string decode_references(std::string_view text);

}  // namespace net

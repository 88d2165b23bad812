#pragma once

#include <string>

// JavaScript programs cut texts in the middle of an emoji, and write its halves apart. Parsers refuse the
// whole JSON for one of them, so pairs are joined and single halves become U+FFFD. base::read_json() does
// that, too.
namespace base {

// False when there are none.
bool mend_halves(std::string& text);

}  // namespace base

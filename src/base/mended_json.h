#pragma once

#include "base/json.h"

// JavaScript programs cut texts in the middle of an emoji, and write its halves apart. Parsers refuse the
// whole JSON for one of them, so pairs are joined and single halves become U+FFFD. base::read_json() does
// that, too.
namespace base {

// False when there are none.
bool mend_halves(std::string& text);

// As base::read_json(), for what may lie as deep as the elements of a web page.
std::optional<Json> read_json_of_any_depth(std::string_view text);

}  // namespace base

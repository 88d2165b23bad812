#pragma once

#include <string>
#include <string_view>

namespace news {

// Returns the text of a page, with a line for each block, at most 60,000 characters. Omits scripts, styles
// and drawings.
std::string page_text(std::string_view markup);

}  // namespace news

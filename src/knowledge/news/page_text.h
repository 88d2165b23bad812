#pragma once

#include <string>
#include <string_view>

namespace news {

// What a page says, a line for each block, at most 60,000 characters. Scripts, styles and drawings are left
// out.
std::string page_text(std::string_view markup);

}  // namespace news

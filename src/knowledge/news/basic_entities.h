#pragma once

#include <string>
#include <string_view>

namespace news {

// Decodes common character references such as "&amp;" and keeps unknown ones. The copies of watched pages
// were made this way, and new texts are compared with them. All other code uses net/html.h.
std::string decode_basic_entities(std::string_view text);

}  // namespace news

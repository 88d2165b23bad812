#pragma once

#include <string>
#include <string_view>

namespace news {

// "&amp;" as "&", and so on. What it doesn't know stays as it is, as in the copies of watched pages with
// which new ones are compared. All others have net/html.h.
std::string decode_some_references(std::string_view text);

}  // namespace news

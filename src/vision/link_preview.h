#pragma once

#include <string>
#include <string_view>

#include "base/json.h"

namespace vision {

// What a web page says of itself, for a card: {url, title, site, host, description, images, video}.
Json build_link_preview(std::string_view address);

// The same from what the page's address answered. `page` is where it was found in the end.
Json read_link_preview(const std::string& address, const std::string& page, std::string_view markup);

}  // namespace vision

#pragma once

#include <string>
#include <string_view>

#include "base/json.h"

namespace vision {

// Returns a web page's description of itself, for a card: {url, title, site, host, description, images,
// video}.
Json build_link_preview(std::string_view address);

// Like build_link_preview(), from downloaded markup. `page` is the address after redirects.
Json read_link_preview(const std::string& address, const std::string& page, std::string_view markup);

}  // namespace vision

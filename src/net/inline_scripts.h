#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace net {

// Returns a Content-Security-Policy source, 'sha256-…', for each inline script of the page, so that only
// these may run. Finds plain <script> elements only, not those with attributes or without an end tag.
std::vector<std::string> inline_script_sources(std::string_view page);

}  // namespace net

#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace net {

// For each script that stands in the page itself, what a Content-Security-Policy names to let it run and no
// other: 'sha256-…'. Only plain <script> elements count, those with attributes or without an end don't.
std::vector<std::string> inline_script_sources(std::string_view page);

}  // namespace net

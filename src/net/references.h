#pragma once

#include <string>
#include <string_view>

namespace net {

// "&amp;" as "&", and so on. References that it does not know stay as they are.
std::string decode_references(std::string_view text);

}  // namespace net

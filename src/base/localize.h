#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace base {

bool is_language(std::string_view code);  // whether the interface is available in this language

// Returns a text of the back end for the user in this language of the interface, or in English if there is no
// such language. {0}, {1} … are replaced with the arguments. Returns an unknown key unchanged.
std::string localize_text(std::string_view language, std::string_view key,
                          const std::vector<std::string>& arguments = {});

}  // namespace base

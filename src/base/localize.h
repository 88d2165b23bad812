#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace base {

// The back end's own texts for the user, in a language of the interface (languages.inc); English for anything
// else. {0}, {1} … are filled from the arguments. A key without a text stands for itself.
std::string localize_text(std::string_view language, std::string_view key,
                          const std::vector<std::string>& arguments = {});

}  // namespace base

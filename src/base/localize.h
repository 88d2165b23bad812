#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace base {

bool is_language(std::string_view code);  // that the interface can be shown in

// The back end's own texts for the user, in a language of the interface; English for anything else. {0}, {1}
// … are filled from the arguments. A key without a text stands for itself.
std::string localize_text(std::string_view language, std::string_view key,
                          const std::vector<std::string>& arguments = {});

}  // namespace base

#pragma once

#include <initializer_list>
#include <string>
#include <string_view>

namespace attachments {

// Without scripts and styles, by tags in small letters alone. Whoever reads for a person or an agent takes
// net::html_text().
std::string html_to_text(std::string_view page);
std::string word_to_text(std::string_view body);

}  // namespace attachments

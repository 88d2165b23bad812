#pragma once

#include <initializer_list>
#include <string>
#include <string_view>

namespace attachments {

// Returns the text without scripts and styles. Recognizes only lowercase tags; use net::html_text() for texts
// that users or agents read.
std::string html_to_text(std::string_view page);
std::string word_to_text(std::string_view body);

}  // namespace attachments

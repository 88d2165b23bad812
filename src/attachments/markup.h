#pragma once

#include <initializer_list>
#include <string>
#include <string_view>

namespace attachments {

std::string html_to_text(std::string_view page);  // without its scripts and styles
std::string mail_to_text(std::string_view page);  // the same, however its tags are written
std::string word_to_text(std::string_view body);

}  // namespace attachments

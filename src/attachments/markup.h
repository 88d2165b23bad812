#pragma once

#include <initializer_list>
#include <string>
#include <string_view>

namespace attachments {

// The text between the tags. The ends of block elements and line breaks become line feeds.
std::string markup_to_text(std::string_view markup, std::initializer_list<std::string_view> blocks);

std::string html_to_text(std::string_view page);  // without its scripts and styles
std::string word_to_text(std::string_view body);

}  // namespace attachments

#pragma once

#include <concepts>
#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "base/lifetime.h"

// Texts are UTF-8. "Characters" are Unicode scalar values, never bytes.
namespace base {

bool is_space(char32_t c);         // Unicode white space
bool is_letter(char32_t c);        // Unicode's Alphabetic property
bool is_alphanumeric(char32_t c);  // a letter or any kind of number
bool is_control(char32_t c);

bool is_utf8(std::string_view text);
std::string valid_utf8(std::string_view text);  // invalid bytes become U+FFFD

// Removes the first character from a non-empty text and returns it; U+FFFD for an invalid byte.
char32_t next_character(std::string_view& rest);
void append_character(std::string& text, char32_t c);

std::string lower(std::string_view text);
std::string ascii_lower(std::string_view text);

std::string_view trim(std::string_view text);
std::string_view trim_start(std::string_view text);
std::string_view trim_end(std::string_view text);
std::size_t count_characters(std::string_view text);

std::string_view first_characters(std::string_view text, std::size_t max_length);
std::string_view last_characters(std::string_view text, std::size_t max_length);
std::string_view first_bytes(std::string_view text, std::size_t max_length);  // cut between characters
std::string_view last_bytes(std::string_view text, std::size_t max_length);
std::string shorten(std::string_view text, std::size_t max_length);  // adds "…" to a text that it cuts

// Trims the text, replaces runs of white space with one space and keeps at most `max_characters`.
std::string collapse_spaces(std::string_view text, std::size_t max_characters = std::string::npos);

// Returns the lines without their line endings, LF or CRLF.
std::vector<std::string_view> lines(std::string_view text);
std::vector<std::string_view> split(std::string_view text, char separator);
std::vector<std::string_view> words(std::string_view text);  // separated by white space
std::string join(const std::vector<std::string>& items, std::string_view separator);
std::string replace_all(std::string text, std::string_view from, std::string_view to);

// Overloads for std::string, with which the compiler reports views that outlive the string.
template <std::same_as<std::string> Text>
std::string_view trim(const Text& text LIFETIME_BOUND) {
    return trim(std::string_view{text});
}
template <std::same_as<std::string> Text>
std::string_view first_characters(const Text& text LIFETIME_BOUND, std::size_t max_length) {
    return first_characters(std::string_view{text}, max_length);
}
template <std::same_as<std::string> Text>
std::vector<std::string_view> lines(const Text& text LIFETIME_BOUND) {
    return lines(std::string_view{text});
}
template <std::same_as<std::string> Text>
std::vector<std::string_view> split(const Text& text LIFETIME_BOUND, char separator) {
    return split(std::string_view{text}, separator);
}
template <std::same_as<std::string> Text>
std::vector<std::string_view> words(const Text& text LIFETIME_BOUND) {
    return words(std::string_view{text});
}

}  // namespace base

#include "knowledge/news/basic_entities.h"

#include <algorithm>
#include <charconv>
#include <optional>

#include "base/text.h"

namespace news {

namespace {

constexpr std::pair<std::string_view, std::string_view> names[] = {
    {"lt", "<"},    {"gt", ">"},    {"amp", "&"},   {"quot", "\""},  {"apos", "'"},
    {"nbsp", " "},  {"euro", "€"},  {"copy", "©"},  {"reg", "®"},    {"deg", "°"},
    {"mdash", "—"}, {"ndash", "–"}, {"laquo", "«"}, {"raquo", "»"},  {"bdquo", "„"},
    {"ldquo", "“"}, {"rdquo", "”"}, {"times", "×"}, {"hellip", "…"},
};

std::optional<std::string> character_of_number(std::string_view digits) {
    const bool is_hex = digits.starts_with('x') || digits.starts_with('X');
    if (is_hex) digits.remove_prefix(1);
    if (digits.starts_with('+')) digits.remove_prefix(1);
    std::uint32_t number = 0;
    const auto [end, error] = std::from_chars(digits.begin(), digits.end(), number, is_hex ? 16 : 10);
    const bool is_character = number <= 0x10FFFF && (number < 0xD800 || number > 0xDFFF);
    if (error != std::errc{} || end != digits.end() || !is_character) return std::nullopt;
    std::string character;
    base::append_character(character, number == 160 ? U' ' : static_cast<char32_t>(number));
    return character;
}

std::optional<std::string> character_of(std::string_view reference) {
    if (reference.starts_with('#')) return character_of_number(reference.substr(1));
    const auto* const found =
        std::ranges::find(names, reference, [](const auto& name) { return name.first; });
    if (found == std::end(names)) return std::nullopt;
    return std::string{found->second};
}

}  // namespace

std::string decode_basic_entities(std::string_view text) {
    constexpr std::size_t max_length = 9;
    std::string decoded;
    while (true) {
        const std::size_t start = text.find('&');
        decoded += text.substr(0, start);
        if (start == std::string_view::npos) return decoded;
        text.remove_prefix(start + 1);
        const std::size_t end = text.substr(0, max_length + 1).find(';');
        const auto character =
            end == std::string_view::npos ? std::nullopt : character_of(text.substr(0, end));
        decoded += character.value_or("&");
        if (character) text.remove_prefix(end + 1);
    }
}

}  // namespace news

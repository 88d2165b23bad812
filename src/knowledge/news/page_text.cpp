#include "knowledge/news/page_text.h"

#include <algorithm>
#include <charconv>
#include <optional>

#include "base/text.h"

namespace news {

namespace {

constexpr std::size_t most_characters = 60'000;
constexpr std::string_view left_out[] = {"script", "style", "noscript", "svg", "template"};
constexpr std::string_view line_tags[] = {"<br", "<p",  "</p",      "<div",     "</div", "<li",    "<tr",
                                          "<h",  "</h", "<section", "<article", "<td",   "<option"};

// Where a tag ends that begins at `start`.
std::size_t end_of_tag(std::string_view text, std::size_t start) {
    const std::size_t end = text.find('>', start);
    return end == std::string_view::npos ? text.size() : end + 1;
}

// Where an element ends whose content nobody reads; nothing for any other tag.
std::optional<std::size_t> end_of_left_out(std::string_view lower, std::size_t start) {
    const std::string_view tag = lower.substr(start + 1, 16);
    for (const std::string_view name : left_out) {
        if (!tag.starts_with(name)) continue;
        const std::string closing = "</" + std::string{name} + ">";
        const std::size_t end = lower.find(closing, start);
        return end == std::string_view::npos ? lower.size() : end + closing.size();
    }
    return std::nullopt;
}

std::string without_markup(std::string_view markup) {
    const std::string lower = base::ascii_lower(markup);
    std::string text;
    for (std::size_t place = 0; place < markup.size();) {
        if (markup[place] != '<') {
            const std::size_t next = std::min(markup.find('<', place), markup.size());
            text += markup.substr(place, next - place);
            place = next;
        } else if (const auto end = end_of_left_out(lower, place)) {
            text += '\n';
            place = *end;
        } else {
            const std::string_view tag = std::string_view{lower}.substr(place, 16);
            const bool ends_line = std::ranges::any_of(
                line_tags, [&](std::string_view beginning) { return tag.starts_with(beginning); });
            text += ends_line ? '\n' : ' ';
            place = end_of_tag(markup, place);
        }
    }
    return text;
}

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

std::string decode_references(std::string_view text) {
    constexpr std::size_t longest = 9;
    std::string decoded;
    while (true) {
        const std::size_t start = text.find('&');
        decoded += text.substr(0, start);
        if (start == std::string_view::npos) return decoded;
        text.remove_prefix(start + 1);
        const std::size_t end = text.substr(0, longest + 1).find(';');
        const auto character =
            end == std::string_view::npos ? std::nullopt : character_of(text.substr(0, end));
        decoded += character.value_or("&");
        if (character) text.remove_prefix(end + 1);
    }
}

std::string page_text(std::string_view markup) {
    const std::string decoded = decode_references(without_markup(markup));
    std::string text;
    for (const std::string_view part : base::split(decoded, '\n')) {
        const std::string line = base::collapse(part);
        if (line.empty()) continue;
        if (!text.empty()) text += '\n';
        text += line;
        if (text.size() > 4 * most_characters) break;
    }
    return std::string{base::first_characters(text, most_characters)};
}

}  // namespace news

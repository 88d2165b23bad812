#include "knowledge/news/page_text.h"

#include <algorithm>
#include <optional>

#include "base/text.h"
#include "knowledge/news/basic_entities.h"

namespace news {

namespace {

constexpr std::size_t max_characters = 60'000;
constexpr std::string_view omitted_elements[] = {"script", "style", "noscript", "svg", "template"};
constexpr std::string_view line_tags[] = {"<br", "<p",  "</p",      "<div",     "</div", "<li",    "<tr",
                                          "<h",  "</h", "<section", "<article", "<td",   "<option"};

// Returns the end of the tag or comment that begins at `start`.
std::size_t end_of_tag(std::string_view text, std::size_t start) {
    if (text.substr(start).starts_with("<!--")) {
        const std::size_t closing = text.find("-->", start);
        if (closing != std::string_view::npos) return closing + 3;
    }
    const std::size_t end = text.find('>', start);
    return end == std::string_view::npos ? text.size() : end + 1;
}

// Returns the end of an element that is omitted with its content, nullopt for any other tag.
std::optional<std::size_t> end_of_omitted_element(std::string_view lower, std::size_t start) {
    const std::string_view tag = lower.substr(start + 1, 16);
    for (const std::string_view name : omitted_elements) {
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
    for (std::size_t position = 0; position < markup.size();) {
        if (markup[position] != '<') {
            const std::size_t next = std::min(markup.find('<', position), markup.size());
            text += markup.substr(position, next - position);
            position = next;
        } else if (const auto end = end_of_omitted_element(lower, position)) {
            text += '\n';
            position = *end;
        } else {
            const std::string_view tag = std::string_view{lower}.substr(position, 16);
            const bool ends_line = std::ranges::any_of(
                line_tags, [&](std::string_view beginning) { return tag.starts_with(beginning); });
            text += ends_line ? '\n' : ' ';
            position = end_of_tag(markup, position);
        }
    }
    return text;
}

}  // namespace

std::string page_text(std::string_view markup) {
    const std::string decoded = decode_basic_entities(without_markup(markup));
    std::string text;
    for (const std::string_view part : base::split(decoded, '\n')) {
        const std::string line = base::collapse_spaces(part);
        if (line.empty()) continue;
        if (!text.empty()) text += '\n';
        text += line;
        if (text.size() > 4 * max_characters) break;
    }
    return std::string{base::first_characters(text, max_characters)};
}

}  // namespace news

#include "attachments/markup.h"

#include <algorithm>

#include "base/text.h"

namespace attachments {

namespace {

constexpr auto none = std::string_view::npos;

std::string decode_entities(std::string_view text) {
    constexpr std::pair<std::string_view, char> entities[] = {
        {"&lt;", '<'}, {"&gt;", '>'}, {"&quot;", '"'}, {"&apos;", '\''}, {"&nbsp;", ' '}, {"&amp;", '&'}};
    std::string resolved;
    resolved.reserve(text.size());
    for (;;) {
        const std::size_t found = text.find('&');
        resolved += text.substr(0, found);
        if (found == none) return resolved;
        text.remove_prefix(found);
        const auto* const entity =
            std::ranges::find_if(entities, [&](const auto& pair) { return text.starts_with(pair.first); });
        const bool known = entity != std::end(entities);
        resolved += known ? entity->second : '&';
        text.remove_prefix(known ? entity->first.size() : 1);
    }
}

std::string without_scripts(std::string_view page) {
    const std::string lower = base::ascii_lower(page);
    std::string rest;
    std::size_t script = lower.find("<script");
    std::size_t style = lower.find("<style");
    for (std::size_t at = 0;;) {
        const std::size_t found = std::min(script, style);
        rest += page.substr(at, found - at);
        if (found == none) return rest;
        const std::string_view closing = found == script ? "</script>" : "</style>";
        const std::size_t end = lower.find(closing, found);
        if (end == none) return rest;
        at = end + closing.size();
        if (script < at) script = lower.find("<script", at);
        if (style < at) style = lower.find("<style", at);
    }
}

// Whether the element's content isn't part of a Word document's text: deleted words, field codes, and
// the positions of pictures.
bool is_hidden_word_element(std::string_view name) {
    constexpr std::string_view names[] = {"w:delText",          "w:instrText",       "wp:posOffset",
                                          "wp:align",           "wp14:pctWidth",     "wp14:pctHeight",
                                          "wp14:pctPosHOffset", "wp14:pctPosVOffset"};
    return std::ranges::count(names, name) > 0;
}

// Removes the second copy of text boxes and drawings, which is meant for programs that don't support the
// first one.
std::string without_fallbacks(std::string_view body) {
    constexpr std::string_view opening = "<mc:Fallback>";
    constexpr std::string_view closing = "</mc:Fallback>";
    std::string rest;
    while (true) {
        const std::size_t begin = body.find(opening);
        rest += body.substr(0, begin);
        if (begin == none) return rest;
        body.remove_prefix(begin + opening.size());
        for (int open = 1; open > 0;) {
            const std::size_t end = body.find(closing);
            if (end == none) return rest;
            const std::size_t inner = body.substr(0, end).find(opening);
            open += inner == none ? -1 : 1;
            body.remove_prefix(inner == none ? end + closing.size() : inner + opening.size());
        }
    }
}

// Returns the text between the tags. `replacement_of` returns the character that replaces a tag, or 0.
template <class ReplacementOf>
std::string without_tags(std::string_view markup, const ReplacementOf& replacement_of) {
    std::string text;
    for (;;) {
        const std::size_t begin = markup.find('<');
        text += markup.substr(0, begin);
        if (begin == none) return text;
        markup.remove_prefix(begin);
        const std::size_t end = markup.find('>');
        if (end == none) return text += markup;
        std::string_view name = markup.substr(1, end - 1);
        markup.remove_prefix(end + 1);
        const bool closes = name.starts_with('/');
        name.remove_prefix(std::min(name.find_first_not_of('/'), name.size()));
        name = name.substr(0, name.find_first_of(" /"));
        if (const char replacement = replacement_of(name, closes)) text += replacement;
        if (!closes && is_hidden_word_element(name))
            markup.remove_prefix(std::min(markup.find('<'), markup.size()));
    }
}

// Whether the tag ends a table cell. Without a separator, adjacent cells would become one word or number.
bool ends_cell(std::string_view name, bool closes) {
    return closes && (name == "td" || name == "th");
}

std::string markup_to_text(std::string_view markup, std::initializer_list<std::string_view> blocks) {
    const auto replacement_of = [&](std::string_view name, bool closes) {
        if (name == "br" || name == "w:br" || (closes && std::ranges::count(blocks, name) > 0)) return '\n';
        return name == "w:tab" || ends_cell(name, closes) ? '\t' : '\0';
    };
    return decode_entities(without_tags(markup, replacement_of));
}

}  // namespace

std::string html_to_text(std::string_view page) {
    return markup_to_text(without_scripts(page),
                          {"p", "div", "li", "tr", "h1", "h2", "h3", "h4", "h5", "h6"});
}

std::string word_to_text(std::string_view body) {
    return markup_to_text(without_fallbacks(body), {"w:p"});
}

}  // namespace attachments

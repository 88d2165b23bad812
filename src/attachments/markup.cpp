#include "attachments/markup.h"

#include <algorithm>

#include "base/text.h"

namespace attachments {

namespace {

constexpr auto none = std::string_view::npos;

std::string resolve_references(std::string_view text) {
    constexpr std::pair<std::string_view, char> references[] = {
        {"&lt;", '<'}, {"&gt;", '>'}, {"&quot;", '"'}, {"&apos;", '\''}, {"&nbsp;", ' '}, {"&amp;", '&'}};
    std::string resolved;
    resolved.reserve(text.size());
    for (;;) {
        const std::size_t found = text.find('&');
        resolved += text.substr(0, found);
        if (found == none) return resolved;
        text.remove_prefix(found);
        const auto* const reference =
            std::ranges::find_if(references, [&](const auto& pair) { return text.starts_with(pair.first); });
        const bool known = reference != std::end(references);
        resolved += known ? reference->second : '&';
        text.remove_prefix(known ? reference->first.size() : 1);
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

// The text between the tags. The ends of block elements and line breaks become line feeds.
std::string markup_to_text(std::string_view markup, std::initializer_list<std::string_view> blocks) {
    std::string text;
    for (;;) {
        const std::size_t begin = markup.find('<');
        text += markup.substr(0, begin);
        if (begin == none) break;
        markup.remove_prefix(begin);
        const std::size_t end = markup.find('>');
        if (end == none) {
            text += markup;
            break;
        }
        std::string_view name = markup.substr(1, end - 1);
        markup.remove_prefix(end + 1);
        const bool closes = name.starts_with('/');
        name.remove_prefix(std::min(name.find_first_not_of('/'), name.size()));
        name = name.substr(0, name.find_first_of(" /"));
        if ((closes && std::ranges::count(blocks, name) > 0) || name == "br" || name == "w:br")
            text += '\n';
        else if (name == "w:tab")
            text += '\t';
    }
    return resolve_references(text);
}

}  // namespace

std::string html_to_text(std::string_view page) {
    return markup_to_text(without_scripts(page),
                          {"p", "div", "li", "tr", "h1", "h2", "h3", "h4", "h5", "h6"});
}

std::string word_to_text(std::string_view body) {
    return markup_to_text(body, {"w:p"});
}

}  // namespace attachments

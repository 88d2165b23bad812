#include "speech/clean_up.h"

#include <algorithm>
#include <vector>

#include "base/text.h"

namespace speech {

namespace {

constexpr std::string_view credits[] = {
    "titulky vytvořil", "titulky:", "překlad:", "subtitles by", "amara.org", "titulky připravil"};
constexpr std::size_t max_credit_length = 80;  // bytes up to the end of the text

constexpr std::string_view misheard[] = {"tavrell", "tavrelle", "tavril", "tavral", "tavrél",
                                         "távrel",  "taverel",  "tafrel", "tevrel", "tabrel"};

std::string remove_marked(std::string_view text) {
    std::string cleaned;
    bool in_asterisks = false;
    bool in_brackets = false;
    while (!text.empty()) {
        const char32_t c = base::next_character(text);
        if (c == '*') {
            in_asterisks = !in_asterisks;
        } else if (in_asterisks) {
            continue;
        } else if (c == '[') {
            in_brackets = true;
        } else if (c == ']' && in_brackets) {
            in_brackets = false;
        } else if (!in_brackets) {
            base::append_character(cleaned, c);
        }
    }
    return cleaned;
}

std::string_view skip_leading_remarks(std::string_view text) {
    text = base::trim_start(text);
    while (text.starts_with('(')) {
        const std::size_t end = text.find(')');
        if (end == std::string_view::npos) break;
        text = base::trim_start(text.substr(end + 1));
    }
    return text;
}

// Returns the position of the first credit. Lowercase text can differ in length, so positions in it are
// mapped back to the original.
std::size_t find_credit(std::string_view text) {
    std::string lowercase;
    std::vector<std::size_t> positions;
    for (std::string_view rest = text; !rest.empty();) {
        const std::size_t position = text.size() - rest.size();
        base::next_character(rest);
        lowercase += base::lower(text.substr(position, text.size() - rest.size() - position));
        positions.resize(lowercase.size(), position);
    }
    std::size_t first = std::string_view::npos;
    for (const std::string_view credit : credits)
        first = std::min(first, lowercase.find(credit));
    return first == std::string_view::npos ? first : positions[first];
}

}  // namespace

std::string clean_dictation_text(std::string_view text) {
    const std::string unmarked = remove_marked(text);
    const std::string spoken = base::collapse_spaces(skip_leading_remarks(unmarked));
    std::string_view cleaned = spoken;
    const std::size_t credit = find_credit(cleaned);
    if (credit != std::string_view::npos && cleaned.size() - credit < max_credit_length)
        cleaned = base::trim_end(cleaned.substr(0, credit));
    return fix_misheard_product_name(cleaned);
}

std::string fix_misheard_product_name(std::string_view text) {
    std::string fixed;
    while (!text.empty()) {
        std::string_view rest = text;
        const char32_t first = base::next_character(rest);
        if (!base::is_alphanumeric(first)) {
            fixed += text.substr(0, text.size() - rest.size());
            text = rest;
            continue;
        }
        std::string_view after_next = rest;
        while (!rest.empty() && base::is_alphanumeric(base::next_character(after_next)))
            rest = after_next;
        const std::string_view word = text.substr(0, text.size() - rest.size());
        const std::string lowercase = base::lower(word);
        if (std::ranges::count(misheard, lowercase) == 0)
            fixed += word;
        else
            fixed += word.starts_with(lowercase.front()) ? "tavrel" : "Tavrel";
        text = rest;
    }
    return fixed;
}

}  // namespace speech

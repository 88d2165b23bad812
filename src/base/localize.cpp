#include "base/localize.h"

#include <algorithm>
#include <iterator>

#include "base/text.h"

namespace base {

namespace {

constexpr std::string_view languages[] = {
#include "languages.inc"
};

struct Text {
    std::string_view key;
    const char* in[std::size(languages)];  // in the order of `languages`
};

constexpr Text texts[] = {
#include "base/localized_texts.inc"
};
static_assert(std::ranges::all_of(texts, [](const Text& text) { return std::end(text.in)[-1] != nullptr; }),
              "a text lacks a language");

}  // namespace

bool is_language(std::string_view code) {
    return std::ranges::count(languages, code) > 0;
}

std::string localize_text(std::string_view language, std::string_view key,
                          const std::vector<std::string>& arguments) {
    const auto column = std::ranges::find(languages, language);
    const auto index = column == std::end(languages) ? 0 : column - std::begin(languages);
    const auto row =
        std::find_if(std::begin(texts), std::end(texts), [&](const Text& text) { return text.key == key; });
    std::string text = row == std::end(texts) ? std::string{key} : row->in[index];
    for (std::size_t i = 0; i < arguments.size(); ++i) {
        text = replace_all(std::move(text), "{" + std::to_string(i) + "}", arguments[i]);
    }
    return text;
}

}  // namespace base

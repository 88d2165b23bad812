#include "base/localize.h"

#include <algorithm>
#include <array>

#include "base/text.h"

namespace base {

namespace {

constexpr auto languages =
    std::to_array<std::string_view>({"en", "cs", "de", "es", "fr", "it", "nl", "pl", "pt"});

struct Text {
    std::string_view key;
    std::array<const char*, languages.size()> in;  // each language, in the order above
};

constexpr Text texts[] = {
#include "base/localized_texts.inc"
};

}  // namespace

std::string localize_text(std::string_view language, std::string_view key,
                          const std::vector<std::string>& arguments) {
    const auto column = std::find(languages.begin(), languages.end(), language);
    const std::size_t index =
        column == languages.end() ? 0 : static_cast<std::size_t>(column - languages.begin());
    const auto row =
        std::find_if(std::begin(texts), std::end(texts), [&](const Text& text) { return text.key == key; });
    std::string text = row == std::end(texts) ? std::string{key} : row->in[index];
    for (std::size_t i = 0; i < arguments.size(); ++i) {
        text = replace_all(std::move(text), "{" + std::to_string(i) + "}", arguments[i]);
    }
    return text;
}

}  // namespace base

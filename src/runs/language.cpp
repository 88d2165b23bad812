#include <algorithm>
#include <array>
#include <unordered_set>

#include "base/text.h"
#include "runs/request_text.h"

namespace runs {

namespace {

struct Language {
    std::string_view name;
    std::string_view code;
    std::string_view letters;
    std::string_view words;
};

constexpr auto languages = std::to_array<Language>({
#include "runs/language_words.inc"
});

using Words = std::unordered_set<std::string_view>;

const std::array<Words, languages.size()>& common_words() {
    static const auto sets = [] {
        std::array<Words, languages.size()> made;
        for (std::size_t i = 0; i < languages.size(); ++i) {
            const auto words = base::words(languages[i].words);
            made[i] = {words.begin(), words.end()};
        }
        return made;
    }();
    return sets;
}

// Returns the characters that can end a quotation after this opening character, empty if it opens none.
std::u32string_view closing_marks(char32_t opening) {
    switch (opening) {
        case U'"':
            return U"\"";
        case U'`':
            return U"`";
        case U'„':
            return U"“”„";
        case U'«':
            return U"»";
        case U'“':
            return U"”";
        default:
            return {};
    }
}

// Removes quotations, which may be in any language.
std::string without_quotations(std::string_view text) {
    std::string unquoted;
    std::u32string_view closing;
    while (!text.empty()) {
        const char32_t c = base::next_character(text);
        if (!closing.empty()) {
            if (closing.find(c) != std::u32string_view::npos) closing = {};
        } else if (closing = closing_marks(c); closing.empty()) {
            base::append_character(unquoted, c);
        }
    }
    return unquoted;
}

std::vector<std::string> first_words(std::string_view text, std::size_t count) {
    std::vector<std::string> words;
    std::string word;
    const auto end_word = [&] {
        if (!word.empty()) words.push_back(base::lower(word));
        word.clear();
    };
    while (!text.empty() && words.size() < count) {
        const char32_t c = base::next_character(text);
        if (base::is_letter(c)) {
            base::append_character(word, c);
        } else {
            end_word();
        }
    }
    if (words.size() < count) end_word();
    return words;
}

bool has_letter_of(const Language& language, std::string_view lower_text) {
    std::string_view letters = language.letters;
    while (!letters.empty()) {
        const std::string_view before = letters;
        base::next_character(letters);
        if (lower_text.find(before.substr(0, before.size() - letters.size())) != std::string_view::npos)
            return true;
    }
    return false;
}

}  // namespace

std::optional<std::string_view> interface_language_name(const Json& task) {
    const auto found = std::ranges::find(languages, base::text(task, "language"), &Language::code);
    if (found == languages.end()) return std::nullopt;
    return found->name;
}

std::string_view language_code(const Json& task) {
    const auto name = detect_language(task);
    const auto found = std::ranges::find(languages, name.value_or(""), &Language::name);
    if (found != languages.end()) return found->code;
    return interface_language_name(task) ? base::text(task, "language") : "en";
}

std::optional<std::string_view> detect_language(const Json& task) {
    const std::string text = without_quotations(base::first_characters(language_text(task), 600));
    const std::vector<std::string> words = first_words(text, 40);
    if (words.size() < 5) return std::nullopt;
    const std::unordered_set<std::string> distinct{words.begin(), words.end()};

    struct Score {
        std::string_view name;
        int points;
    };
    std::array<Score, languages.size()> scores;
    const std::string lower_text = base::lower(text);
    for (std::size_t i = 0; i < languages.size(); ++i) {
        const auto known = std::ranges::count_if(
            distinct, [&](const auto& word) { return common_words()[i].contains(word); });
        scores[i] = {languages[i].name,
                     static_cast<int>(known) + (has_letter_of(languages[i], lower_text) ? 1 : 0)};
    }
    std::ranges::stable_sort(scores, std::greater{}, &Score::points);
    const Score& best = scores[0];
    if (best.points <= 2 || best.points == scores[1].points) return std::nullopt;

    const auto expected = interface_language_name(task);
    if (!expected || *expected == best.name) return best.name;
    if (best.points < std::ranges::find(scores, *expected, &Score::name)->points + 2) return std::nullopt;
    return best.name;
}

}  // namespace runs

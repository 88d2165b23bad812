#include "base/redact.h"

#include <algorithm>

#include "base/text.h"

namespace base {

namespace {

constexpr std::string_view hidden = "[skryto]";
constexpr std::string_view hidden_path = "[cesta]";
constexpr std::string_view credential_names[] = {"token",         "secret", "password", "passwd",
                                                 "pwd",           "apikey", "api_key",  "api-key",
                                                 "authorization", "bearer", "cookie"};
constexpr std::string_view home_paths[] = {":\\Users\\", "/home/", "/Users/"};

bool is_ascii_digit(char c) {
    return c >= '0' && c <= '9';
}
bool is_ascii_alphanumeric(char c) {
    return is_ascii_digit(c) || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}

template <class Parts>
bool contains_any(std::string_view text, const Parts& parts) {
    return std::any_of(std::begin(parts), std::end(parts),
                       [&](std::string_view part) { return text.find(part) != std::string_view::npos; });
}

// Without brackets, quotes and punctuation around it.
std::string_view core_of(std::string_view word) {
    const auto begin = std::find_if(word.begin(), word.end(), is_ascii_alphanumeric);
    const auto end = std::find_if(word.rbegin(), word.rend(), is_ascii_alphanumeric).base();
    return begin < end ? word.substr(begin - word.begin(), end - begin) : std::string_view{};
}

// Long names of files are made of words and numbers, keys of letters and digits in a jumble.
bool is_readable(std::string_view name) {
    constexpr std::size_t longest_jumble = 7;
    std::size_t length = 0;
    bool has_digit = false;
    bool has_letter = false;
    for (const char c : name) {
        if (!is_ascii_alphanumeric(c)) {
            length = 0;
            has_digit = has_letter = false;
            continue;
        }
        (is_ascii_digit(c) ? has_digit : has_letter) = true;
        if (++length > longest_jumble && has_digit && has_letter) return false;
    }
    return true;
}

bool is_key(std::string_view word, bool as_written) {
    constexpr std::string_view usual_beginning = "sk-";
    for (auto at = word.find(usual_beginning); at != std::string_view::npos;
         at = word.find(usual_beginning, at + 1))
        if (at == 0 || !is_ascii_alphanumeric(word[at - 1])) return true;
    const auto core = core_of(word);
    if (as_written && is_readable(core)) return false;
    return core.size() >= 24 && std::any_of(core.begin(), core.end(), is_ascii_digit) &&
           std::all_of(core.begin(), core.end(), [](char c) {
               return is_ascii_alphanumeric(c) ||
                      std::string_view{"-_.+/="}.find(c) != std::string_view::npos;
           });
}

// https://name:password@host, or with a token alone.
bool holds_login(std::string_view word) {
    const auto scheme = word.find("://");
    if (scheme == std::string_view::npos) return false;
    const std::string_view rest = word.substr(scheme + 3);
    return rest.substr(0, rest.find_first_of("/?#")).find('@') != std::string_view::npos;
}

// The quote that a value begins with and does not end with: the value goes on in the next words.
char open_quote(std::string_view value) {
    const auto begin = value.find_first_not_of("\\([{");
    if (begin == std::string_view::npos ||
        std::string_view{"\"'`"}.find(value[begin]) == std::string_view::npos)
        return 0;
    return value.find(value[begin], begin + 1) == std::string_view::npos ? value[begin] : char{0};
}

// Nothing but quotes follows the colon or equals sign, so the value is the next word.
bool ends_as_label(std::string_view word) {
    const auto last = word.find_last_not_of("\"'`");
    return last != std::string_view::npos && (word[last] == ':' || word[last] == '=');
}

// As a message in a few words, or `as_written` but for credentials.
std::string redact_line(std::string_view line, bool as_written) {
    std::string result;
    const char* done = line.data();
    bool hide_next = false;
    bool after_name = false;  // of a credential, which a lone "=" or ":" may follow
    char quote = 0;           // of a hidden value of several words
    for (const std::string_view word : words(line)) {
        const std::string_view gap{done, static_cast<std::size_t>(word.data() - done)};
        done = word.data() + word.size();
        if (quote) {
            if (word.find(quote) != std::string_view::npos) quote = 0;
            continue;
        }
        const std::string lower = ascii_lower(word);
        const bool is_name = names_credential(word);
        const bool is_label = is_name && ends_as_label(word);
        std::string_view shown = word;
        if (hide_next) {
            const auto scheme = core_of(lower);
            const bool passes_on = scheme == "bearer" || scheme == "basic";
            if (!passes_on) {
                shown = hidden;
                quote = open_quote(word);
            }
            hide_next = passes_on || is_label;
        } else if (const auto value = word.find_first_of("=:");
                   (is_name && value != std::string_view::npos) || is_key(word, as_written) ||
                   holds_login(word)) {
            shown = hidden;
            hide_next = is_label;
            if (is_name && !is_label) quote = open_quote(word.substr(value + 1));
        } else if (lower == "bearer" || lower.ends_with("key:") ||
                   (after_name && (word == "=" || word == ":"))) {
            hide_next = true;
        } else if (!as_written && contains_any(word, home_paths)) {
            shown = hidden_path;
        }
        after_name = is_name;
        if (as_written) {
            result += gap;
        } else if (!result.empty()) {
            result += ' ';
        }
        result += shown;
    }
    if (as_written) result += line.substr(done - line.data());
    return result;
}

}  // namespace

bool names_credential(std::string_view name) {
    return contains_any(ascii_lower(name), credential_names);
}

std::vector<std::string> redacted_lines(std::string_view text) {
    std::vector<std::string> result;
    for (const std::string_view line : lines(text)) {
        std::string clean = redact_line(line, false);
        if (!clean.empty()) result.push_back(std::move(clean));
    }
    return result;
}

std::string without_credentials(std::string_view text) {
    std::string result;
    while (true) {
        const auto end = text.find('\n');
        result += redact_line(text.substr(0, end), true);
        if (end == std::string_view::npos) return result;
        result += '\n';
        text.remove_prefix(end + 1);
    }
}

std::string redacted_summary(std::string_view text) {
    auto all = redacted_lines(text);
    if (all.size() > 4) all.erase(all.begin(), all.end() - 4);
    const std::string joined = join(all, " | ");
    const auto end = last_characters(joined, 400);
    return end.size() < joined.size() ? "…" + std::string{end} : joined;
}

}  // namespace base

#include "base/redact.h"

#include <algorithm>

#include "base/localize.h"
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

// Returns the word without surrounding brackets, quotes and punctuation.
std::string_view strip_punctuation(std::string_view word) {
    const auto begin = std::find_if(word.begin(), word.end(), is_ascii_alphanumeric);
    const auto end = std::find_if(word.rbegin(), word.rend(), is_ascii_alphanumeric).base();
    return begin < end ? word.substr(begin - word.begin(), end - begin) : std::string_view{};
}

// Whether the name consists of words and numbers, like long file names. Keys mix letters and digits in longer
// runs.
bool is_readable(std::string_view name) {
    constexpr std::size_t max_mixed_run = 7;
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
        if (++length > max_mixed_run && has_digit && has_letter) return false;
    }
    return true;
}

// Whether the text looks like a key: not is_readable(), or with capitals within a word, such as "AbCdeF".
bool looks_random(std::string_view text) {
    const auto is_capital_within = [](char before, char c) {
        return before >= 'a' && before <= 'z' && c >= 'A' && c <= 'Z';
    };
    return !is_readable(text) || std::ranges::adjacent_find(text, is_capital_within) != text.end();
}

bool looks_like_key(std::string_view word) {
    constexpr std::string_view common_prefix = "sk-";
    for (auto at = word.find(common_prefix); at != std::string_view::npos;
         at = word.find(common_prefix, at + 1))
        if (at == 0 || !is_ascii_alphanumeric(word[at - 1])) return true;
    const auto core = strip_punctuation(word);
    return core.size() >= 24 && std::any_of(core.begin(), core.end(), is_ascii_digit) &&
           std::all_of(core.begin(), core.end(), [](char c) {
               return is_ascii_alphanumeric(c) ||
                      std::string_view{"-_.+/="}.find(c) != std::string_view::npos;
           });
}

// Whether the word is a URL with credentials, such as https://name:password@host or https://token@host.
bool has_url_credentials(std::string_view word) {
    const auto scheme = word.find("://");
    if (scheme == std::string_view::npos) return false;
    const std::string_view rest = word.substr(scheme + 3);
    return rest.substr(0, rest.find_first_of("/?#")).find('@') != std::string_view::npos;
}

std::string without_escapes(std::string_view url) {
    std::string plain;
    for (std::size_t i = 0; i < url.size(); ++i) {
        if (url[i] == '%')
            i += 2;
        else
            plain += url[i];
    }
    return plain;
}

bool has_key_parameter(std::string_view query) {
    constexpr std::string_view names[] = {"key", "sig", "signature", "auth"};
    return std::ranges::any_of(split(query, '&'), [&](std::string_view part) {
        const std::size_t equals = part.find('=');
        if (equals == std::string_view::npos || equals + 1 == part.size()) return false;
        const std::string name = ascii_lower(part.substr(0, equals));
        return is_credential_name(name) || name.ends_with("key") || std::ranges::count(names, name) > 0;
    });
}

// Whether the URL alone grants access: webhooks, private calendars and services with a key in the query.
bool is_secret_url(std::string_view word) {
    const auto scheme = word.find("://");
    if (scheme == std::string_view::npos) return false;
    const std::string_view url = word.substr(scheme + 3);
    const auto mark = url.find('?');
    if (mark != std::string_view::npos && has_key_parameter(url.substr(mark + 1))) return true;
    const std::string host_and_path = ascii_lower(url.substr(0, mark));
    if (host_and_path.starts_with("hooks.") || host_and_path.starts_with("hook."))
        return host_and_path.find('/') != std::string::npos;
    constexpr std::string_view secret_url_parts[] = {
        "/private-", "/ical/", ".ics", "/owa/calendar/", "webhook", "/hooks/", "telegram.org/bot"};
    return contains_any(host_and_path, secret_url_parts) && !is_readable(without_escapes(host_and_path));
}

// Returns the opening quote of a value that isn't closed in the same word, otherwise 0. Such a value
// continues in the next words.
char open_quote(std::string_view value) {
    const auto begin = value.find_first_not_of("\\([{");
    if (begin == std::string_view::npos ||
        std::string_view{"\"'`"}.find(value[begin]) == std::string_view::npos)
        return 0;
    return value.find(value[begin], begin + 1) == std::string_view::npos ? value[begin] : char{0};
}

// Whether the word ends with a colon or an equals sign, apart from quotes. The value is then the next word.
bool ends_as_label(std::string_view word) {
    const auto last = word.find_last_not_of("\"'`");
    return last != std::string_view::npos && (word[last] == ':' || word[last] == '=');
}

std::string redact_line(std::string_view line) {
    std::string result;
    bool hide_next = false;
    bool after_name = false;  // the previous word named a credential; a separate "=" or ":" may follow
    char quote = 0;           // open quote of a hidden value with several words; 0 if none
    for (const std::string_view word : words(line)) {
        if (quote) {
            if (word.find(quote) != std::string_view::npos) quote = 0;
            continue;
        }
        const std::string lower = ascii_lower(word);
        const bool is_name = is_credential_name(word);
        const bool is_label = is_name && ends_as_label(word);
        std::string_view shown = word;
        if (hide_next) {
            const auto scheme = strip_punctuation(lower);
            const bool is_auth_scheme = scheme == "bearer" || scheme == "basic";
            if (!is_auth_scheme) {
                shown = hidden;
                quote = open_quote(word);
            }
            hide_next = is_auth_scheme || is_label;
        } else if (const auto value = word.find_first_of("=:");
                   (is_name && value != std::string_view::npos) || looks_like_key(word) ||
                   has_url_credentials(word) || is_secret_url(word)) {
            shown = hidden;
            hide_next = is_label;
            if (is_name && !is_label) quote = open_quote(word.substr(value + 1));
        } else if (lower == "bearer" || lower.ends_with("key:") ||
                   (after_name && (word == "=" || word == ":"))) {
            hide_next = true;
        } else if (contains_any(word, home_paths)) {
            shown = hidden_path;
        }
        after_name = is_name;
        if (!result.empty()) result += ' ';
        result += shown;
    }
    return result;
}

// Prefixes of the keys of known services. Keys in the second list also contain punctuation.
constexpr std::string_view key_prefixes[] = {
    "sk-",      "gsk_", "xai-",     "pplx-",          "hf_",      "r8_",  "ghp_", "gho_",    "ghu_",
    "ghs_",     "ghr_", "sk_live_", "sk_test_",       "rk_live_", "AKIA", "npm_", "dop_v1_", "shpat_",
    "lin_api_", "ntn_", "EAA",      "AGE-SECRET-KEY-"};
constexpr std::string_view key_prefixes_with_punctuation[] = {
    "sk-proj-", "sk-svcacct-", "sk-admin-",   "sk-ant-", "sk-or-v1-", "nvapi-", "AIza",  "ya29.",
    "GOCSPX-",  "1//0",        "github_pat_", "glpat-",  "xoxa-",     "xoxb-",  "xoxp-", "xapp-",
    "whsec_",   "pypi-AgE",    "dckr_pat_",   "SG.",     "xkeysib-",  "figd_",  ":AA",   ".eyJ"};

bool has_known_key(std::string_view word) {
    const auto has_key_after = [&](std::string_view prefix, std::string_view punctuation) {
        constexpr std::size_t min_length = 16;
        for (auto at = word.find(prefix); at != word.npos; at = word.find(prefix, at + 1)) {
            if (at > 0 && is_ascii_alphanumeric(word[at - 1]) && is_ascii_alphanumeric(prefix[0])) continue;
            const std::string_view rest = word.substr(at + prefix.size());
            const auto* const end = std::ranges::find_if_not(rest, [&](char c) {
                return is_ascii_alphanumeric(c) || punctuation.find(c) != punctuation.npos;
            });
            const std::string_view key{rest.begin(), end};
            if (key.size() >= min_length && looks_random(key)) return true;
        }
        return false;
    };
    return std::ranges::any_of(key_prefixes, [&](auto prefix) { return has_key_after(prefix, ""); }) ||
           std::ranges::any_of(key_prefixes_with_punctuation,
                               [&](auto prefix) { return has_key_after(prefix, "-_.+/"); });
}

// Replaces private keys in PEM format: a block of lines without blanks between a BEGIN and an END line. One
// of the two is missing if the text was cut off.
std::string without_private_keys(std::string text, std::string_view replacement) {
    constexpr std::string_view label = " PRIVATE KEY", begin = "-----BEGIN ", end = "-----END ",
                               dashes = "-----", blanks = " \t";
    for (auto at = text.find(label); at != text.npos; at = text.find(label, at + 1)) {
        const std::size_t label_start = text.rfind(dashes, at), closing_dashes = text.find(dashes, at);
        if (label_start == text.npos || closing_dashes == text.npos) continue;
        const std::size_t label_end = closing_dashes + dashes.size();
        std::size_t first = label_start, last = label_end;
        if (text.compare(label_start, begin.size(), begin) == 0) {
            const auto end_label = text.find(end, last);
            const auto end_label_dashes =
                end_label == text.npos ? end_label : text.find(dashes, end_label + end.size());
            const auto blank = text.find_first_of(blanks, last);
            if (end_label_dashes != text.npos)
                last = end_label_dashes + dashes.size();
            else
                last = blank == text.npos ? text.size() : std::max(last + 1, text.rfind('\n', blank) + 1) - 1;
        } else if (text.compare(label_start, end.size(), end) == 0) {
            const auto blank = text.find_last_of(blanks, first);
            first = blank == text.npos ? 0 : std::min(first - 1, text.find('\n', blank)) + 1;
        }
        if (first == label_start && last == label_end) continue;  // only the label, as in a text about keys
        text.replace(first, last - first, replacement);
        at = first;
    }
    return text;
}

// Replaces credentials in a line of stored text. Every harmless word matters there, so a value after a
// credential's name is hidden only if that name ends a word and the value looks like a secret.
class StoredLine {
  public:
    StoredLine(std::string_view line, std::string_view replacement)
        : line_(line), replacement_(replacement) {}

    std::string without_credentials() {
        const char* done = line_.data();
        for (const std::string_view word : words(line_)) {
            const std::string_view gap{done, static_cast<std::size_t>(word.data() - done)};
            done = word.data() + word.size();
            if (!quote_) {
                result_ += gap;
                add_word(word);
            } else if (word.find(quote_) != std::string_view::npos) {
                quote_ = 0;
            }
        }
        return result_.append(line_.substr(done - line_.data()));
    }

  private:
    enum Name { none, key, secret, password };

    static Name name_in(std::string_view word) {
        std::string name = ascii_lower(strip_punctuation(word));
        std::ranges::replace_if(
            name, [](char c) { return !is_ascii_alphanumeric(c); }, ' ');
        constexpr std::string_view passwords[] = {"password", "passwd", "pwd"};
        constexpr std::string_view keys[] = {"token",  "cookie",     "authorization", "bearer",
                                             "apikey", "privatekey", "secretkey",     "accesskey"};
        for (const std::string_view part : words(name)) {
            const auto ends = [&](std::string_view known) { return part.ends_with(known); };  // accessToken
            if (std::ranges::any_of(passwords, ends)) return password;
            if (ends("secret")) return secret;
            if (std::ranges::any_of(keys, ends)) return key;
        }
        return name == "key" || name.ends_with(" key") ? key : none;
    }

    // Whether the value looks like a secret: lowercase letters mixed with digits or capitals. After "secret",
    // a digit is enough. After "password", it is also enough to be the last word or to begin with a quote.
    bool looks_secret(std::string_view value, Name name) const {
        const std::string_view core = strip_punctuation(value);
        if (core.empty()) return false;
        const auto has = [&](char first, char last) {
            return std::ranges::any_of(core.substr(1), [=](char c) { return first <= c && c <= last; });
        };
        const bool has_digit = has('0', '9') || is_ascii_digit(core.front());
        const std::string_view all = trim_end(line_);
        const bool is_last = value.data() + value.size() == all.data() + all.size();
        if (name == password && (has_digit || is_last || open_quote(value))) return true;
        constexpr std::size_t shortest = 4;
        if (core.size() < shortest) return false;
        return (name == secret && has_digit) || (has('a', 'z') && (has_digit || has('A', 'Z')));
    }

    void add_word(std::string_view word) {
        const auto sign = word.find_first_of("=:");
        const Name name = name_in(word.substr(0, sign));
        const Name named = std::exchange(named_, name);
        const Name expected = std::exchange(expected_, none);
        const std::string_view value = sign == std::string_view::npos ? "" : word.substr(sign + 1);
        if (expected != none && looks_secret(word, expected)) return hide(word);
        if (name != none && looks_secret(value, name)) {
            result_ += word.substr(0, sign + 1);
            return hide(value);
        }
        if (has_known_key(word) || has_url_credentials(word) || is_secret_url(word)) return hide(word);
        result_ += word;
        const std::string plain = ascii_lower(strip_punctuation(word));
        const bool has_sign = sign != std::string_view::npos;
        if (plain == "bearer")
            expected_ = key;
        else if (plain == "basic")
            expected_ = expected;
        else if (plain.empty())
            expected_ = has_sign ? named : expected;  // "password = …"
        else if (has_sign && strip_punctuation(value).empty())
            expected_ = name;
    }

    void hide(std::string_view word) {
        result_ += replacement_;
        quote_ = open_quote(word);
    }

    const std::string_view line_, replacement_;
    std::string result_;
    Name named_ = none;     // credential named by the previous word
    Name expected_ = none;  // credential whose value may be the next word
    char quote_ = 0;        // open quote of a hidden value with several words; 0 if none
};

}  // namespace

bool is_credential_name(std::string_view name) {
    return contains_any(ascii_lower(name), credential_names);
}

std::vector<std::string> redacted_lines(std::string_view text) {
    std::vector<std::string> result;
    for (const std::string_view line : lines(text)) {
        std::string clean = redact_line(line);
        if (!clean.empty()) result.push_back(std::move(clean));
    }
    return result;
}

std::string without_credentials(std::string_view whole, std::string_view language) {
    const std::string replacement = localize_text(language, "hidden-secret");
    const std::string rest = without_private_keys(std::string{whole}, replacement);
    std::string_view text = rest;
    std::string result;
    while (true) {
        const auto end = text.find('\n');
        result += StoredLine{text.substr(0, end), replacement}.without_credentials();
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

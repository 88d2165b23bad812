#include "providers/sign_in_output.h"

#include <algorithm>

#include "accounts/reports.h"
#include "base/redact.h"
#include "base/text.h"
#include "net/url.h"

namespace providers {

namespace {

constexpr std::string_view sign_in_domains[] = {"claude.ai", "claude.com", "anthropic.com", "openai.com",
                                                "chatgpt.com"};

bool is_sign_in_page(const net::Url& url) {
    const auto is_of = [&](std::string_view domain) {
        return url.host == domain || url.host.ends_with("." + std::string{domain});
    };
    return url.scheme == "https" && !url.has_login && std::ranges::any_of(sign_in_domains, is_of) &&
           (url.path.ends_with("/oauth/authorize") || url.path.ends_with("/oauth2/authorize") ||
            url.path == "/codex/device" || url.path == "/device");
}

bool is_device_code(std::string_view line) {
    const auto parts = base::split(line, '-');
    const auto fits = [](std::string_view part) {
        return part.size() >= 4 && part.size() <= 6 && std::ranges::all_of(part, [](char c) {
                   return (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9');
               });
    };
    return parts.size() == 2 && fits(parts[0]) && fits(parts[1]);
}

bool mentions_failure(std::string_view line) {
    const std::string lowered = base::lower(line);
    return lowered.find("fail") != std::string::npos || lowered.find("error") != std::string::npos;
}

std::string without_terminal_escapes(std::string_view text) {
    constexpr char escape = '\x1b';
    std::string plain;
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (text[i] != escape) {
            plain += text[i];
        } else if (i + 1 < text.size() && text[i + 1] == '[') {
            const auto is_letter = [](char c) { return (c | 0x20) >= 'a' && (c | 0x20) <= 'z'; };
            for (i += 2; i < text.size() && !is_letter(text[i]);)
                ++i;
        }
    }
    return plain;
}

std::string without_urls(std::string_view line) {
    std::vector<std::string> kept;
    for (const std::string_view word : base::words(line))
        if (word.find("https://") == std::string_view::npos) kept.emplace_back(word);
    return base::join(kept, " ");
}

// Returns the last line that mentions a failure, otherwise the last line. Lines with an address come second,
// because they mostly tell where to sign in.
std::string find_error_line(std::string_view text) {
    const std::vector<std::string> lines = accounts::sign_in_output_lines(text);
    const auto error_line = std::find_if(lines.rbegin(), lines.rend(), mentions_failure);
    if (error_line != lines.rend()) return *error_line;
    const std::vector<std::string_view> all = base::lines(text);
    for (auto line = all.rbegin(); line != all.rend(); ++line) {
        std::string plain = without_urls(*line);
        if (mentions_failure(plain)) return plain;
    }
    return lines.empty() ? "" : lines.back();
}

}  // namespace

std::string readable_output(std::string_view output, bool may_continue) {
    std::string text = without_terminal_escapes(base::valid_utf8(output));
    if (may_continue) text.erase(text.find_last_of(" \t\r\n") + 1);
    return text + '\n';
}

std::optional<std::string> find_sign_in_page(std::string_view text) {
    for (std::string_view word : base::words(text)) {
        if (!word.starts_with("https://")) continue;
        const std::size_t last = word.find_last_not_of("),.\"'");
        const std::optional<net::Url> url = net::parse_url(word.substr(0, last + 1));
        if (url && is_sign_in_page(*url)) return url->text();
    }
    return std::nullopt;
}

std::optional<std::string> find_device_code(std::string_view text) {
    for (const std::string_view line : base::lines(text)) {
        const std::string_view code = base::trim(line);
        if (is_device_code(code)) return std::string{code};
    }
    return std::nullopt;
}

std::string sign_in_failure(std::string_view text) {
    const std::string error_line = find_error_line(text);
    std::string_view line = error_line;
    // Removes the program's own prompt: "Paste code here > Couldn't log in"
    const std::size_t question = line.rfind("> ");
    if (question != std::string_view::npos &&
        (mentions_failure(line.substr(question + 2)) || !mentions_failure(line)))
        line.remove_prefix(question + 2);
    const std::string shown = base::redacted_summary(line);
    return shown.empty() ? "The sign-in did not finish." : shown;
}

}  // namespace providers

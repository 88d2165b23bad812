#include "mail/imap_responses.h"

#include <algorithm>

#include "base/numbers.h"
#include "base/text.h"

namespace mail {

namespace {

struct Token {
    enum Kind { word, text, open, close } kind;
    std::string value;
};

std::string consume_quoted(std::string_view& line) {
    std::string text;
    std::size_t at = 1;
    for (; at < line.size() && line[at] != '"'; ++at) {
        if (line[at] == '\\' && at + 1 < line.size()) ++at;
        text += line[at];
    }
    line.remove_prefix(std::min(at + 1, line.size()));
    return text;
}

void add_tokens(std::vector<Token>& tokens, std::string_view line) {
    while (!line.empty()) {
        const char first = line.front();
        if (first == '"') {
            tokens.push_back({Token::text, consume_quoted(line)});
        } else if (first == '(' || first == ')') {
            tokens.push_back({first == '(' ? Token::open : Token::close, ""});
            line.remove_prefix(1);
        } else if (first == ' ') {
            line.remove_prefix(1);
        } else {
            const std::size_t end = std::min(line.find_first_of(" ()"), line.size());
            tokens.push_back({Token::word, std::string{line.substr(0, end)}});
            line.remove_prefix(end);
        }
    }
}

std::vector<Token> tokenize(Response response) {
    std::vector<Token> tokens;
    for (std::size_t i = 0; i < response.size(); ++i) {
        std::string_view line = response[i];
        if (i % 2 == 1) {
            tokens.push_back({Token::text, std::move(response[i])});
            continue;
        }
        if (i + 1 < response.size()) line = line.substr(0, line.rfind('{'));
        add_tokens(tokens, line);
    }
    return tokens;
}

// Whether the answer is of this kind. It begins with "*", the kind (after a number, if it has one) and an
// opening parenthesis.
bool has_kind(const std::vector<Token>& tokens, std::size_t index, std::string_view kind) {
    return tokens.size() > index + 1 && base::ascii_lower(tokens[index].value) == kind &&
           tokens[index + 1].kind == Token::open;
}

std::size_t skip_value(const std::vector<Token>& tokens, std::size_t at) {
    int depth = 0;
    do {
        if (tokens[at].kind == Token::open) ++depth;
        if (tokens[at].kind == Token::close) --depth;
        ++at;
    } while (depth > 0 && at < tokens.size());
    return at;
}

}  // namespace

std::optional<std::size_t> literal_size(std::string_view line) {
    const std::size_t open = line.rfind('{');
    if (!line.ends_with('}') || open == std::string_view::npos) return std::nullopt;
    return base::parse_number<std::size_t>(line.substr(open + 1, line.size() - open - 2));
}

std::optional<RawMessage> parse_message(Response response) {
    std::vector<Token> tokens = tokenize(std::move(response));
    if (!has_kind(tokens, 2, "fetch")) return std::nullopt;
    std::optional<std::uint32_t> id;
    std::optional<std::string> whole;
    std::optional<std::string> header;
    for (std::size_t at = 4; at + 1 < tokens.size(); at = skip_value(tokens, at + 1)) {
        const std::string name = base::ascii_lower(tokens[at].value);
        Token& value = tokens[at + 1];
        if (name == "uid") id = base::parse_number<std::uint32_t>(value.value);
        if (value.kind != Token::text) continue;
        if (name == "body[]" || name == "rfc822") whole = std::move(value.value);
        if (name == "body[header]" || name == "rfc822.header") header = std::move(value.value);
    }
    if (!id || (!whole && !header)) return std::nullopt;
    return RawMessage{*id, std::move(whole ? *whole : *header)};
}

std::optional<Folder> parse_folder(Response response) {
    const std::vector<Token> tokens = tokenize(std::move(response));
    if (!has_kind(tokens, 1, "list")) return std::nullopt;
    const std::size_t separator = skip_value(tokens, 2);
    if (separator + 1 >= tokens.size()) return std::nullopt;
    const bool has_drafts =
        std::any_of(tokens.begin() + 3, tokens.begin() + static_cast<std::ptrdiff_t>(separator),
                    [](const Token& token) { return base::ascii_lower(token.value) == "\\drafts"; });
    return Folder{tokens[separator + 1].value, has_drafts};
}

void add_search_results(std::vector<std::uint32_t>& ids, const Response& response) {
    const std::vector<std::string_view> words = base::words(response.front());
    if (words.size() < 2 || base::ascii_lower(words[1]) != "search") return;
    for (std::size_t i = 2; i < words.size(); ++i)
        if (const auto id = base::parse_number<std::uint32_t>(words[i])) ids.push_back(*id);
}

}  // namespace mail

#include "base/toml.h"

#include <algorithm>
#include <charconv>
#include <set>

#include "base/text.h"

namespace base {

namespace {

struct Invalid {};

void check(bool holds) {
    if (!holds) throw Invalid{};
}

bool is_digit(char c) {
    return c >= '0' && c <= '9';
}
bool is_hex_digit(char c) {
    return is_digit(c) || ((c | 0x20) >= 'a' && (c | 0x20) <= 'f');
}
bool is_key_character(char c) {
    return is_digit(c) || ((c | 0x20) >= 'a' && (c | 0x20) <= 'z') || c == '_' || c == '-';
}

template <class Number>
Number parse(std::string_view text, int base = 10) {
    Number number{};
    const char* const end = text.data() + text.size();
    std::from_chars_result read{};
    if constexpr (std::is_integral_v<Number>) {
        read = std::from_chars(text.data(), end, number, base);
    } else {
        read = std::from_chars(text.data(), end, number);
    }
    check(!text.empty() && read.ec == std::errc{} && read.ptr == end);
    return number;
}

// Removes underscores from a number. Each "_" and "." must be between digits.
std::string without_underscores(std::string_view text) {
    std::string kept;
    for (std::size_t at = 0; at < text.size(); ++at) {
        if (text[at] == '_' || text[at] == '.')
            check(at > 0 && at + 1 < text.size() && is_hex_digit(text[at - 1]) && is_hex_digit(text[at + 1]));
        if (text[at] != '_') kept += text[at];
    }
    return kept;
}

Json read_number(std::string_view token) {
    const bool has_sign = token.starts_with('+') || token.starts_with('-');
    const std::string digits = without_underscores(token.substr(has_sign ? 1 : 0));
    const std::string sign = token.starts_with('-') ? "-" : "";
    for (const auto& [prefix, base] : {std::pair{"0x", 16}, {"0o", 8}, {"0b", 2}}) {
        if (!digits.starts_with(prefix)) continue;
        check(!has_sign && is_hex_digit(digits.size() > 2 ? digits[2] : ' '));
        return parse<std::int64_t>(digits.substr(2), base);
    }
    if (digits == "inf" || digits == "nan") return parse<double>(sign + digits);
    check(!digits.empty() && is_digit(digits[0]) &&
          !(digits.size() > 1 && digits[0] == '0' && is_digit(digits[1])));
    const bool is_whole = digits.find_first_of(".eE") == std::string::npos;
    return is_whole ? Json(parse<std::int64_t>(sign + digits)) : Json(parse<double>(sign + digits));
}

bool is_date_or_time(std::string_view token) {
    const bool has_date = token.size() >= 10 && token[4] == '-' && token[7] == '-';
    const bool has_time = token.size() >= 8 && token[2] == ':' && token[5] == ':';
    return (has_date || has_time) && token.find_first_not_of("0123456789-:+.TtZz ") == token.npos;
}

class Parser {
  public:
    explicit Parser(std::string_view text) : rest_(text) {}

    Json read() {
        Json document = Json::object();
        Json* table = &document;
        for (skip_lines(); !rest_.empty(); skip_lines()) {
            if (consume("[")) {
                table = &begin_table(document);
            } else {
                read_pair(*table, depth_);
            }
            skip_spaces();
            check(rest_.empty() || rest_.front() == '#' || consume_line_end());
        }
        return document;
    }

  private:
    using Path = std::vector<std::string>;

    bool consume(std::string_view expected) {
        if (!rest_.starts_with(expected)) return false;
        rest_.remove_prefix(expected.size());
        return true;
    }
    bool consume_line_end() { return consume("\n") || consume("\r\n"); }
    template <class Fits>
    std::string_view consume_while(const Fits& fits) {
        const auto end = std::ranges::find_if_not(rest_, fits);
        const std::string_view consumed{rest_.begin(), end};
        rest_.remove_prefix(consumed.size());
        return consumed;
    }
    void skip_spaces() {
        consume_while([](char c) { return c == ' ' || c == '\t'; });
    }
    void skip_lines() {
        do {
            skip_spaces();
            if (rest_.starts_with('#')) consume_while([](char c) { return c != '\n'; });
        } while (consume_line_end());
    }

    char consume_character() {
        check(!rest_.empty());
        const char c = rest_.front();
        check(c == '\t' || (static_cast<unsigned char>(c) >= ' ' && c != 0x7f));
        rest_.remove_prefix(1);
        return c;
    }

    void read_escape(std::string& text, bool has_lines) {
        constexpr std::string_view escapes = "btnfr\"\\", characters = "\b\t\n\f\r\"\\";
        check(!rest_.empty());
        if (const std::size_t index = escapes.find(rest_.front()); index != escapes.npos) {
            text += characters[index];
            rest_.remove_prefix(1);
        } else if (const bool is_long = consume("U"); is_long || consume("u")) {
            const std::size_t length = is_long ? 8 : 4;
            const auto code = parse<std::uint32_t>(rest_.substr(0, length), 16);
            check(rest_.size() >= length && code <= 0x10ffff && (code < 0xd800 || code > 0xdfff));
            append_character(text, code);
            rest_.remove_prefix(length);
        } else {  // line continuation: the text continues at the next word
            skip_spaces();
            check(has_lines && consume_line_end());
            consume_while([](char c) { return c == ' ' || c == '\t' || c == '\n' || c == '\r'; });
        }
    }

    std::string read_text(bool may_have_lines) {
        const char quote = rest_.front();
        const std::string three(3, quote);
        const bool has_lines = may_have_lines && rest_.starts_with(three);
        const std::string_view end = std::string_view{three}.substr(0, has_lines ? 3 : 1);
        rest_.remove_prefix(end.size());
        if (has_lines) consume_line_end();
        std::string text;
        while (!consume(end)) {
            if (quote == '"' && consume("\\")) {
                read_escape(text, has_lines);
            } else if (consume_line_end()) {
                check(has_lines);
                text += '\n';
            } else {
                text += consume_character();
            }
        }
        for (int more = 0; has_lines && more < 2 && rest_.starts_with(quote); ++more)
            text += consume_character();  // quotes right before the closing ones belong to the text
        return text;
    }

    Path read_path() {
        Path path;
        do {
            skip_spaces();
            const bool is_quoted = rest_.starts_with('"') || rest_.starts_with('\'');
            path.push_back(is_quoted ? read_text(false) : std::string{consume_while(is_key_character)});
            check(is_quoted || !path.back().empty());
            skip_spaces();
        } while (consume("."));
        return path;
    }

    Json& open_table(Json& table, const std::string& name) {
        Json& next = table[name];
        if (next.is_null()) next = Json::object();
        if (next.is_array() && table_arrays_.contains(next.get_ptr<Json::array_t*>())) return next.back();
        check(next.is_object() && !inline_tables_.contains(next.get_ptr<Json::object_t*>()));
        return next;
    }

    // Reads a table header: "[a.b]", or "[[a.b]]", which appends a table to an array.
    Json& begin_table(Json& document) {
        const bool is_in_list = consume("[");
        const Path path = read_path();
        check(consume(is_in_list ? "]]" : "]"));
        depth_ = 2 * path.size();
        check(depth_ < max_json_depth);
        Json* parent = &document;
        for (std::size_t at = 0; at + 1 < path.size(); ++at)
            parent = &open_table(*parent, path[at]);
        if (!is_in_list) {
            Json& table = open_table(*parent, path.back());
            check(defined_tables_.insert(table.get_ptr<Json::object_t*>()).second);
            return table;
        }
        Json& list = (*parent)[path.back()];
        if (list.is_null()) {
            list = Json::array();
            table_arrays_.insert(list.get_ptr<Json::array_t*>());
        }
        check(list.is_array() && table_arrays_.contains(list.get_ptr<Json::array_t*>()));
        return list.emplace_back(Json::object());
    }

    void read_pair(Json& table, std::size_t depth) {
        const Path path = read_path();
        depth += path.size();
        check(consume("=") && depth < max_json_depth);
        skip_spaces();
        Json* parent = &table;
        for (std::size_t at = 0; at + 1 < path.size(); ++at)
            parent = &open_table(*parent, path[at]);
        Json& target = (*parent)[path.back()];
        check(target.is_null());
        target = read_value(depth);
    }

    Json read_value(std::size_t depth) {
        check(!rest_.empty() && depth < max_json_depth);
        if (rest_.front() == '"' || rest_.front() == '\'') return read_text(true);
        if (consume("[")) return read_list(depth);
        if (consume("{")) return read_inline_table(depth);
        return read_bare_value();
    }

    Json read_list(std::size_t depth) {
        Json list = Json::array();
        for (skip_lines(); !consume("]"); skip_lines()) {
            list.push_back(read_value(depth + 1));
            skip_lines();
            check(consume(",") || rest_.starts_with(']'));
        }
        return list;
    }

    Json read_inline_table(std::size_t depth) {
        Json table = Json::object();
        for (skip_lines(); !consume("}"); skip_lines()) {
            read_pair(table, depth);
            skip_lines();
            check(consume(",") || rest_.starts_with('}'));
        }
        inline_tables_.insert(table.get_ptr<Json::object_t*>());
        return table;
    }

    Json read_bare_value() {
        const auto is_inside = [](char c) {
            return std::string_view{" \t\r\n,]}#"}.find(c) == std::string_view::npos;
        };
        std::string token{consume_while(is_inside)};
        if (token == "true" || token == "false") return token == "true";
        if (!is_date_or_time(token)) return read_number(token);
        if (token.size() == 10 && rest_.size() > 3 && rest_[0] == ' ' && is_digit(rest_[1]) &&
            rest_[3] == ':') {
            rest_.remove_prefix(1);
            token.append(" ").append(consume_while(is_inside));
            check(is_date_or_time(token));
        }
        return token;
    }

    std::string_view rest_;
    std::size_t depth_ = 0;  // nesting depth of the current table
    // Tables that a header has defined, inline tables, which can't be extended, and arrays of tables, which
    // can.
    std::set<const Json::object_t*> defined_tables_, inline_tables_;
    std::set<const Json::array_t*> table_arrays_;
};

}  // namespace

std::optional<Json> parse_toml(std::string_view text) {
    constexpr std::string_view byte_order_mark = "\xef\xbb\xbf";
    if (text.starts_with(byte_order_mark)) text.remove_prefix(byte_order_mark.size());
    if (!is_utf8(text)) return std::nullopt;
    try {
        return Parser{text}.read();
    } catch (const Invalid&) {
        return std::nullopt;
    }
}

}  // namespace base

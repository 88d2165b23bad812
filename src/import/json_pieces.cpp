#include "import/json_pieces.h"

#include <algorithm>
#include <cstring>

#include "base/failure.h"
#include "base/text.h"
#include "store/json_tree.h"

namespace imports {

namespace {

constexpr std::size_t largest_value = 256 << 20;

bool is_space(char c) {
    return c == ' ' || c == '\n' || c == '\r' || c == '\t';
}

bool ends_scalar(char c) {
    return c == ',' || c == ']' || c == '}' || is_space(c);
}

// Halves of a pair

bool is_first_half(unsigned unit) {
    return unit >= 0xD800 && unit < 0xDC00;
}
bool is_second_half(unsigned unit) {
    return unit >= 0xDC00 && unit < 0xE000;
}

struct Half {
    unsigned unit = 0;
    std::size_t size = 0;  // 0: none stands here
};

Half escaped_half(std::string_view text) {
    constexpr std::size_t size = 6;
    if (text.size() < size || text[0] != '\\' || text[1] != 'u' || (text[2] | 0x20) != 'd') return {};
    unsigned unit = 0;
    for (const char c : text.substr(2, 4)) {
        const char lower = static_cast<char>(c | 0x20);
        const bool is_digit = c >= '0' && c <= '9';
        if (!is_digit && (lower < 'a' || lower > 'f')) return {};
        unit = unit * 16 + static_cast<unsigned>(is_digit ? c - '0' : lower - 'a' + 10);
    }
    return unit >= 0xD800 ? Half{unit, size} : Half{};
}

Half encoded_half(std::string_view text) {
    constexpr std::size_t size = 3;
    if (text.size() < size || text[0] != '\xED') return {};
    const auto second = static_cast<unsigned char>(text[1]);
    const auto third = static_cast<unsigned char>(text[2]);
    if (second < 0xA0 || second > 0xBF || third < 0x80 || third > 0xBF) return {};
    return {0xD000U | (second & 0x3FU) << 6U | (third & 0x3FU), size};
}

Half half_at(std::string_view text) {
    const Half half = escaped_half(text);
    return half.size > 0 ? half : encoded_half(text);
}

bool may_have_halves(std::string_view text) {
    for (std::size_t at = text.find('\xED'); at < text.size(); at = text.find('\xED', at + 1))
        if (encoded_half(text.substr(at)).size > 0) return true;
    return text.find("\\ud") != std::string_view::npos || text.find("\\uD") != std::string_view::npos;
}

}  // namespace

JsonPieces::JsonPieces(Stream stream, const char* malformed)
    : stream_(std::move(stream)), malformed_(malformed), buffer_(256 * 1024, '\0') {
    constexpr std::string_view mark = "\xEF\xBB\xBF";
    while (end_ < mark.size() && fill()) {
    }
    if (ahead().starts_with(mark)) at_ = mark.size();
}

void JsonPieces::fail() const {
    throw Failure{malformed_};
}

// Adds to what is ahead, which is short or nothing.
bool JsonPieces::fill() {
    std::memmove(buffer_.data(), buffer_.data() + at_, end_ - at_);
    end_ -= at_;
    at_ = 0;
    const std::size_t count =
        base::or_say(malformed_, [&] { return stream_(buffer_.data() + end_, buffer_.size() - end_); });
    end_ += count;
    return count > 0;
}

void JsonPieces::pass(std::size_t count, std::string* kept) {
    if (kept) {
        if (kept->size() + count > largest_value)
            throw Failure{"A conversation in this export is too large to be imported"};
        kept->append(buffer_, at_, count);
    }
    at_ += count;
}

char JsonPieces::next() {
    while (true) {
        for (; at_ < end_; ++at_)
            if (!is_space(buffer_[at_])) return buffer_[at_];
        if (!fill()) return '\0';
    }
}

bool JsonPieces::take(char expected) {
    if (next() != expected || at_ == end_) return false;
    ++at_;
    return true;
}

void JsonPieces::demand(char expected) {
    if (!take(expected)) fail();
}

// From behind the opening quote to behind the closing one.
void JsonPieces::scan_text(std::string* kept) {
    bool is_escaped = false;  // by an odd number of backslashes at the end of the piece before
    while (true) {
        const std::string_view piece = ahead();
        const std::size_t quote = piece.find('"');
        const std::string_view before = piece.substr(0, quote);
        const std::size_t last = before.find_last_not_of('\\');
        const std::size_t backslashes = before.size() - (last + 1);
        const bool is_odd = (backslashes % 2 == 1) != (last == std::string_view::npos && is_escaped);
        if (quote != std::string_view::npos) {
            pass(quote + 1, kept);
            is_escaped = false;
            if (!is_odd) return;
        } else {
            pass(piece.size(), kept);
            is_escaped = is_odd;
            if (!fill()) fail();
        }
    }
}

void JsonPieces::scan(int levels, std::string* kept) {
    const char first = next();
    if (at_ == end_) fail();
    if (first == '"') {
        pass(1, kept);
        return scan_text(kept);
    }
    if (first != '{' && first != '[') {
        bool is_empty = true;
        while (at_ < end_ || fill()) {
            const std::string_view piece = ahead();
            const auto* const end = std::ranges::find_if(piece, ends_scalar);
            const auto count = static_cast<std::size_t>(end - piece.begin());
            is_empty = is_empty && count == 0;
            pass(count, kept);
            if (count < piece.size()) break;
        }
        if (is_empty) fail();
        return;
    }
    int depth = 0;
    do {
        const std::string_view piece = ahead();
        std::size_t i = 0;
        for (; i < piece.size(); ++i) {
            const char c = piece[i];
            if (c == '"') break;
            if (c == '{' || c == '[') {
                if (++depth + levels > most_levels) fail();
            } else if (c == '}' || c == ']') {
                if (--depth == 0) return pass(i + 1, kept);
            }
        }
        if (i < piece.size()) {
            pass(i + 1, kept);
            scan_text(kept);
        } else {
            pass(i, kept);
        }
    } while (at_ < end_ || fill());
    fail();
}

std::string JsonPieces::value(int levels) {
    std::string text;
    scan(levels, &text);
    return text;
}

void JsonPieces::skip_value(int levels) {
    scan(levels, nullptr);
}

void read_list(JsonPieces& json, const std::function<void(std::string value)>& take) {
    json.demand('[');
    if (json.take(']')) return;
    do {
        take(json.value(1));
    } while (json.take(','));
    json.demand(']');
}

void mend_halves(std::string& text) {
    if (!may_have_halves(text)) return;
    std::string mended;
    mended.reserve(text.size());
    std::string_view rest = text;
    while (!rest.empty()) {
        const std::size_t plain = std::min(rest.find_first_of("\\\xED"), rest.size());
        mended += rest.substr(0, plain);
        rest.remove_prefix(plain);
        if (rest.empty()) break;
        const Half first = half_at(rest);
        if (first.size == 0) {
            // An escaped backslash is none for what follows it.
            const std::size_t size = std::min<std::size_t>(rest[0] == '\\' ? 2 : 1, rest.size());
            mended += rest.substr(0, size);
            rest.remove_prefix(size);
            continue;
        }
        rest.remove_prefix(first.size);
        const Half second = is_first_half(first.unit) ? half_at(rest) : Half{};
        char32_t character = 0xFFFD;
        if (is_second_half(second.unit)) {
            character = 0x10000 + ((first.unit - 0xD800) << 10U) + (second.unit - 0xDC00);
            rest.remove_prefix(second.size);
        }
        base::append_character(mended, character);
    }
    text = std::move(mended);
}

std::optional<Json> parse(std::string text) {
    mend_halves(text);
    return store::read_tree(std::move(text));
}

}  // namespace imports

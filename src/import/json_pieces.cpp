#include "import/json_pieces.h"

#include <algorithm>
#include <cstring>

#include "base/failure.h"
#include "base/mended_json.h"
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

// Adds data from the stream behind the unread rest, which is short or empty. Returns false at the end.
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

// Reads from after the opening quote to after the closing one.
void JsonPieces::scan_text(std::string* kept) {
    bool is_escaped = false;  // the previous piece ended with an odd number of backslashes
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

std::optional<Json> parse(std::string text) {
    base::mend_halves(text);
    return store::read_tree(std::move(text));
}

}  // namespace imports

#include "import/json_stream_reader.h"

#include <algorithm>
#include <cstring>

#include "base/failure.h"
#include "base/json_surrogates.h"
#include "store/json_tree.h"

namespace imports {

namespace {

constexpr std::size_t max_value_bytes = 256 << 20;

bool is_space(char c) {
    return c == ' ' || c == '\n' || c == '\r' || c == '\t';
}

bool ends_scalar(char c) {
    return c == ',' || c == ']' || c == '}' || is_space(c);
}

}  // namespace

JsonStreamReader::JsonStreamReader(Stream stream, const char* malformed)
    : stream_(std::move(stream)), malformed_(malformed), buffer_(256 * 1024, '\0') {
    constexpr std::string_view byte_order_mark = "\xEF\xBB\xBF";
    while (end_ < byte_order_mark.size() && fill()) {
    }
    if (unread().starts_with(byte_order_mark)) position_ = byte_order_mark.size();
}

void JsonStreamReader::fail() const {
    throw Failure{malformed_};
}

// Adds data from the stream behind the unread rest, which is short or empty. Returns false at the end.
bool JsonStreamReader::fill() {
    std::memmove(buffer_.data(), buffer_.data() + position_, end_ - position_);
    end_ -= position_;
    position_ = 0;
    const std::size_t count =
        base::or_fail(malformed_, [&] { return stream_(buffer_.data() + end_, buffer_.size() - end_); });
    end_ += count;
    return count > 0;
}

void JsonStreamReader::advance(std::size_t count, std::string* output) {
    if (output) {
        if (output->size() + count > max_value_bytes)
            throw Failure{"A conversation in this export is too large to be imported"};
        output->append(buffer_, position_, count);
    }
    position_ += count;
}

char JsonStreamReader::peek() {
    while (true) {
        for (; position_ < end_; ++position_)
            if (!is_space(buffer_[position_])) return buffer_[position_];
        if (!fill()) return '\0';
    }
}

bool JsonStreamReader::accept(char expected) {
    if (peek() != expected || position_ == end_) return false;
    ++position_;
    return true;
}

void JsonStreamReader::expect(char expected) {
    if (!accept(expected)) fail();
}

// Reads from after the opening quote to after the closing one.
void JsonStreamReader::scan_string(std::string* output) {
    bool is_escaped = false;  // the previous piece ended with an odd number of backslashes
    while (true) {
        const std::string_view piece = unread();
        const std::size_t quote = piece.find('"');
        const std::string_view before = piece.substr(0, quote);
        const std::size_t last = before.find_last_not_of('\\');
        const std::size_t backslashes = before.size() - (last + 1);
        const bool is_odd = (backslashes % 2 == 1) != (last == std::string_view::npos && is_escaped);
        if (quote != std::string_view::npos) {
            advance(quote + 1, output);
            is_escaped = false;
            if (!is_odd) return;
        } else {
            advance(piece.size(), output);
            is_escaped = is_odd;
            if (!fill()) fail();
        }
    }
}

void JsonStreamReader::scan(int base_depth, std::string* output) {
    const char first = peek();
    if (position_ == end_) fail();
    if (first == '"') {
        advance(1, output);
        return scan_string(output);
    }
    if (first != '{' && first != '[') {
        bool is_empty = true;
        while (position_ < end_ || fill()) {
            const std::string_view piece = unread();
            const auto* const end = std::ranges::find_if(piece, ends_scalar);
            const auto count = static_cast<std::size_t>(end - piece.begin());
            is_empty = is_empty && count == 0;
            advance(count, output);
            if (count < piece.size()) break;
        }
        if (is_empty) fail();
        return;
    }
    int depth = 0;
    do {
        const std::string_view piece = unread();
        std::size_t i = 0;
        for (; i < piece.size(); ++i) {
            const char c = piece[i];
            if (c == '"') break;
            if (c == '{' || c == '[') {
                if (++depth + base_depth > max_depth) fail();
            } else if (c == '}' || c == ']') {
                if (--depth == 0) return advance(i + 1, output);
            }
        }
        if (i < piece.size()) {
            advance(i + 1, output);
            scan_string(output);
        } else {
            advance(i, output);
        }
    } while (position_ < end_ || fill());
    fail();
}

std::string JsonStreamReader::read_value(int base_depth) {
    std::string text;
    scan(base_depth, &text);
    return text;
}

void JsonStreamReader::skip_value(int base_depth) {
    scan(base_depth, nullptr);
}

void read_array(JsonStreamReader& json, const std::function<void(std::string value)>& consume) {
    json.expect('[');
    if (json.accept(']')) return;
    do {
        consume(json.read_value(1));
    } while (json.accept(','));
    json.expect(']');
}

std::optional<Json> parse_value(std::string text) {
    base::repair_surrogates(text);
    return store::parse_json_tree(std::move(text));
}

}  // namespace imports

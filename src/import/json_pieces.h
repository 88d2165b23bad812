#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "import/streams.h"

// Reads JSON that is too large for memory: finds the end of each value by its brackets, so that values can be
// parsed one by one.
namespace imports {

inline constexpr int most_levels = 127;

class JsonPieces {
  public:
    // `malformed` is the message of every failure of the stream or the text.
    JsonPieces(Stream stream, const char* malformed);

    char next();                    // peeks at the next non-space character; 0 at the end
    bool take(char expected);       // consumes the next character if it is `expected`
    void demand(char expected);     // like take(), but fails for any other character
    std::string value(int levels);  // text of the next value; `levels` is its depth in the document
    void skip_value(int levels);

  private:
    [[noreturn]] void fail() const;
    bool fill();
    void scan(int levels, std::string* kept);
    void scan_text(std::string* kept);
    void pass(std::size_t count, std::string* kept);
    std::string_view ahead() const { return std::string_view{buffer_}.substr(at_, end_ - at_); }

    Stream stream_;
    const char* malformed_;
    std::string buffer_;
    std::size_t at_ = 0;
    std::size_t end_ = 0;
};

// Passes each value of the array in the stream to `take`.
void read_list(JsonPieces& json, const std::function<void(std::string value)>& take);

// Parses a value that was cut out, nullopt if it is invalid.
std::optional<Json> parse(std::string text);

}  // namespace imports

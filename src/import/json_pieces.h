#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "import/streams.h"

// JSON that is far larger than what may be in memory: cut at its brackets, then read value by value.
namespace imports {

inline constexpr int most_levels = 127;

class JsonPieces {
  public:
    // Every failure of the stream or the text is told with `malformed`.
    JsonPieces(Stream stream, const char* malformed);

    char next();                 // the next character that is no white space, left where it is; 0 at the end
    bool take(char expected);    // the same, taken when it is the expected one
    void demand(char expected);  // fails when it is another one
    std::string value(int levels);  // the whole next value as it is written, below that many levels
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

// The values of the one array that the stream holds.
void read_list(JsonPieces& json, const std::function<void(std::string value)>& take);

// A value that was cut out; nothing when it is not valid.
std::optional<Json> parse(std::string text);

}  // namespace imports

#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "import/streams.h"

// Reads JSON that is too large for memory: finds the end of each value by its brackets, so that values can be
// parsed one by one.
namespace imports {

inline constexpr int max_depth = 127;

class JsonStreamReader {
  public:
    // `malformed` is the message of every failure of the stream or the text.
    JsonStreamReader(Stream stream, const char* malformed);

    char peek();                 // peeks at the next non-space character; 0 at the end
    bool accept(char expected);  // consumes the next character if it is `expected`
    void expect(char expected);  // like accept(), but fails for any other character
    // Returns the text of the next value. `base_depth` is its depth in the document.
    std::string read_value(int base_depth);
    void skip_value(int base_depth);

  private:
    [[noreturn]] void fail() const;
    bool fill();
    void scan(int base_depth, std::string* output);
    void scan_string(std::string* output);
    void advance(std::size_t count, std::string* output);
    std::string_view unread() const { return std::string_view{buffer_}.substr(position_, end_ - position_); }

    Stream stream_;
    const char* malformed_;
    std::string buffer_;
    std::size_t position_ = 0;
    std::size_t end_ = 0;
};

// Passes each value of the array in the stream to `consume`.
void read_array(JsonStreamReader& json, const std::function<void(std::string value)>& consume);

// Parses a value that was cut out, nullopt if it is invalid.
std::optional<Json> parse_value(std::string text);

}  // namespace imports

#pragma once

#include <chrono>
#include <stop_token>
#include <string>
#include <string_view>

namespace platform {

// Reads lines from a descriptor, with limits for the length of a line and the time to wait. If the time runs
// out within a line, the next call continues that line.
class LineReader {
  public:
    LineReader(int descriptor, std::size_t max_length) : descriptor_(descriptor), max_length_(max_length) {}

    enum Result { line, end, timed_out, too_long, stopped };

    // Sets `line` to the next line, valid until the next call, without its line feed. The last may lack one.
    Result next(std::string_view& line, std::chrono::milliseconds wait, std::stop_token stop = {});

  private:
    int descriptor_;
    std::size_t max_length_;
    std::string buffer_;
    std::size_t start_ = 0;    // offset of the unread rest
    std::size_t scanned_ = 0;  // the rest has no line feed before this offset
    bool ended_ = false;
};

}  // namespace platform

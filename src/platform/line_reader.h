#pragma once

#include <chrono>
#include <stop_token>
#include <string>
#include <string_view>

namespace platform {

// Lines from a descriptor, with a limit for one line and a limit for the wait. A half-read line is kept for
// the next call when a wait ends.
class LineReader {
  public:
    LineReader(int descriptor, std::size_t longest) : descriptor_(descriptor), longest_(longest) {}

    enum Result { line, end, timed_out, too_long, stopped };

    // `line` without its line feed, valid until the next call. The last line may lack its line feed.
    Result next(std::string_view& line, std::chrono::milliseconds wait, std::stop_token stop = {});

  private:
    int descriptor_;
    std::size_t longest_;
    std::string buffer_;
    std::size_t start_ = 0;    // where the unread rest begins
    std::size_t scanned_ = 0;  // up to where no line feed was found
    bool ended_ = false;
};

}  // namespace platform

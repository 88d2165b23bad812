#pragma once

#include <mutex>
#include <string>
#include <thread>

#include "base/guarded.h"

namespace platform {

// Reads a program's output on a thread of its own, so that the program never waits for a reader, and keeps
// the end of it. The descriptor must stay open as long as this object lives.
class OutputTail {
  public:
    OutputTail(int descriptor, std::size_t most);
    std::string text() const;  // what there is so far
    std::string wait();        // once the output has ended

  private:
    void read(int descriptor, const std::stop_token& stop);

    const std::size_t most_;
    mutable std::mutex mutex_;
    std::string text_ GUARDED_BY(mutex_);
    std::jthread reader_;  // last: it uses what stands above
};

}  // namespace platform

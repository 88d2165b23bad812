#pragma once

#include <mutex>
#include <string>
#include <thread>

#include "base/guarded.h"

namespace platform {

// Reads a program's output on its own thread, so that the program never blocks on a full pipe, and keeps the
// last `max_bytes`. The descriptor must stay open while this object exists.
class OutputTail {
  public:
    OutputTail(int descriptor, std::size_t max_bytes);
    std::string text() const;  // the output so far
    std::string wait();        // waits for the end of the output

  private:
    void read(int descriptor, const std::stop_token& stop);

    const std::size_t max_bytes_;
    mutable std::mutex mutex_;
    std::string text_ GUARDED_BY(mutex_);
    std::jthread reader_;  // last member, because the thread uses the others
};

}  // namespace platform

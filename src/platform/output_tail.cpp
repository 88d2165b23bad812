#include "platform/output_tail.h"

#include <cerrno>
#include <poll.h>
#include <unistd.h>

#include "platform/deadline.h"

namespace platform {

OutputTail::OutputTail(int descriptor, std::size_t max_bytes)
    : max_bytes_(max_bytes),
      reader_([this, descriptor](const std::stop_token& stop) { read(descriptor, stop); }) {}

std::string OutputTail::text() const {
    const std::lock_guard lock{mutex_};
    return text_;
}

std::string OutputTail::wait() {
    if (reader_.joinable()) reader_.join();
    return text();
}

void OutputTail::read(int descriptor, const std::stop_token& stop) {
    const StopDescriptor stopped{stop};
    char bytes[4096];
    for (;;) {
        pollfd events[] = {{descriptor, POLLIN, 0}, {stopped.get(), POLLIN, 0}};
        if (::poll(events, 2, -1) < 0) continue;
        if (events[1].revents) return;
        const ssize_t count = ::read(descriptor, bytes, sizeof bytes);
        if (count < 0 && (errno == EINTR || errno == EAGAIN)) continue;
        if (count <= 0) return;
        const std::lock_guard lock{mutex_};
        text_.append(bytes, static_cast<std::size_t>(count));
        if (text_.size() > max_bytes_) text_.erase(0, text_.size() - max_bytes_);
    }
}

}  // namespace platform

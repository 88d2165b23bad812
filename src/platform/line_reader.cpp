#include "platform/line_reader.h"

#include <cerrno>
#include <poll.h>
#include <unistd.h>

#include "platform/deadline.h"

namespace platform {

namespace {

constexpr std::size_t piece = 64 * 1024;

}  // namespace

LineReader::Result LineReader::next(std::string_view& line, std::chrono::milliseconds wait,
                                    std::stop_token stop) {
    std::optional<Deadline> deadline;
    std::optional<StopDescriptor> stopped_early;
    for (;;) {
        const std::size_t end = buffer_.find('\n', scanned_);
        const std::size_t length = std::min(end, buffer_.size()) - start_;
        if (length > max_length_) return too_long;
        if (end != std::string::npos || (ended_ && length > 0)) {
            line = std::string_view{buffer_}.substr(start_, length);
            start_ = scanned_ = std::min(end, buffer_.size() - 1) + 1;
            return Result::line;
        }
        if (ended_) return Result::end;
        scanned_ = buffer_.size();

        if (!deadline) {
            deadline.emplace(wait);
            stopped_early.emplace(stop);
        }
        pollfd events[] = {{descriptor_, POLLIN, 0}, {stopped_early->get(), POLLIN, 0}};
        const int ready = ::poll(events, 2, deadline->remaining());
        if (events[1].revents && ready > 0) return stopped;
        if (ready == 0 && deadline->passed()) return timed_out;
        if (ready <= 0) continue;

        buffer_.erase(0, start_);
        scanned_ -= start_;
        start_ = 0;
        buffer_.resize(scanned_ + piece);
        const ssize_t count = ::read(descriptor_, buffer_.data() + scanned_, piece);
        buffer_.resize(scanned_ + static_cast<std::size_t>(std::max<ssize_t>(count, 0)));
        ended_ = count == 0 || (count < 0 && errno != EINTR && errno != EAGAIN);
    }
}

}  // namespace platform

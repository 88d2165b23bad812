#include <cerrno>
#include <fcntl.h>
#include <poll.h>
#include <unistd.h>

#include "platform/child.h"
#include "platform/deadline.h"

namespace platform {

namespace {

constexpr std::size_t max_kept_errors = 64 * 1024;

// Appends the available bytes. Returns false at the end of the output.
bool read_some(int descriptor, std::string& text) {
    char bytes[64 * 1024];
    const ssize_t count = ::read(descriptor, bytes, sizeof bytes);
    if (count > 0) text.append(bytes, static_cast<std::size_t>(count));
    return count > 0 || (count < 0 && (errno == EINTR || errno == EAGAIN));
}

// Writes as much as fits into the pipe. Returns false if nothing is left to write or nobody reads.
bool write_some(int descriptor, std::string_view& rest) {
    const ssize_t count = ::write(descriptor, rest.data(), rest.size());
    if (count > 0) rest.remove_prefix(static_cast<std::size_t>(count));
    return !rest.empty() && (count >= 0 || errno == EINTR || errno == EAGAIN);
}

void keep_last_bytes(std::string& text, std::size_t max_bytes) {
    if (text.size() > max_bytes) text.erase(0, text.size() - max_bytes);
}

void truncate_output(Outcome& outcome, const Limits& limits) {
    const bool beginning = limits.keep == Limits::beginning;
    const std::size_t max_error_bytes = beginning ? limits.output : max_kept_errors;
    if (outcome.output.size() > limits.output || outcome.errors.size() > max_error_bytes)
        outcome.is_truncated = true;
    if (beginning) {
        outcome.output.resize(std::min(outcome.output.size(), limits.output));
        outcome.errors.resize(std::min(outcome.errors.size(), max_error_bytes));
    } else {
        keep_last_bytes(outcome.errors, max_error_bytes);
        if (limits.keep == Limits::end) keep_last_bytes(outcome.output, limits.output);
    }
}

// Handles input, output and errors at the same time. Otherwise, both programs could block on full pipes.
Outcome::EndReason exchange_data(Child& child, std::string_view input, const Limits& limits,
                                 Outcome& outcome) {
    const Deadline deadline{limits.timeout};
    const StopDescriptor stop{limits.stop};
    ::fcntl(child.input(), F_SETFL, O_NONBLOCK);
    pollfd events[] = {{stop.get(), POLLIN, 0},
                       {child.end(), POLLIN, 0},
                       {child.output(), POLLIN, 0},
                       {child.errors(), POLLIN, 0},
                       {child.input(), POLLOUT, 0}};
    auto& [stopping, end, output, errors, feeding] = events;
    bool ended = false;
    for (;;) {
        // After the end, reads only what is left in the pipes: other processes may keep them open.
        const int ready = ::poll(events, std::size(events), ended ? 0 : deadline.remaining());
        if (ready == 0 && ended) return Outcome::exited;
        if (deadline.passed()) return Outcome::timed_out;
        if (ready <= 0) continue;
        if (stopping.revents) return Outcome::stopped;
        if (end.revents) {
            ended = true;
            end.fd = feeding.fd = -1;
        }
        if (output.revents && !read_some(output.fd, outcome.output)) output.fd = -1;
        if (errors.revents && !read_some(errors.fd, outcome.errors)) errors.fd = -1;
        truncate_output(outcome, limits);
        if (outcome.output.size() > limits.output) return Outcome::output_too_long;
        if (feeding.revents && !write_some(feeding.fd, input)) {
            feeding.fd = -1;
            child.close_input();
        }
    }
}

}  // namespace

Outcome run_program(const Program& program, std::string_view input, const Limits& limits) {
    Child child{program};
    Outcome outcome;
    outcome.end_reason = exchange_data(child, input, limits, outcome);
    if (outcome.end_reason != Outcome::exited) child.stop();
    outcome.status = child.wait();
    if (outcome.output.size() > limits.output) outcome.output.resize(limits.output);
    return outcome;
}

}  // namespace platform

#include "platform/child.h"

#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstring>
#include <fcntl.h>
#include <mutex>
#include <poll.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

#include "base/failure.h"
#include "base/files.h"
#include "platform/deadline.h"
#include "platform/folders.h"
#include "platform/keeper.h"
#include "platform/orphans.h"
#include "platform/spawn.h"

namespace platform {

namespace {

struct Pipe {
    base::Descriptor reading;
    base::Descriptor writing;
    Pipe() {
        int ends[2];
        if (::pipe2(ends, O_CLOEXEC) != 0) throw Failure{std::strerror(errno)};
        reading.reset(ends[0]);
        writing.reset(ends[1]);
    }
};

// Ignores SIGPIPE. Otherwise, writing to a program that has ended would end this process.
void ignore_broken_pipes() {
    static const auto before = std::signal(SIGPIPE, SIG_IGN);
    static_cast<void>(before);
}

std::atomic<int> shared_descriptor = -1;

}  // namespace

Environment app_environment() {
    Environment all;
    for (char** variable = ::environ; *variable; ++variable) {
        const std::string_view line{*variable};
        const auto equals = line.find('=');
        if (equals != std::string_view::npos) all.emplace(line.substr(0, equals), line.substr(equals + 1));
    }
    return all;
}

void share_with_keepers(int descriptor) {
    shared_descriptor = descriptor;
}

struct Child::State {
    pid_t keeper = 0;
    int program = 0;
    base::Descriptor control;  // closed when the keeper exits
    base::Descriptor input;
    base::Descriptor output;
    base::Descriptor errors;
    std::mutex write_mutex;
    std::mutex reap_mutex;
    std::optional<int> status;

    int reap() {
        const std::lock_guard lock{reap_mutex};
        if (!status) {
            int ended = 0;
            while (::waitpid(keeper, &ended, 0) < 0 && errno == EINTR)
                continue;
            if (WIFSIGNALED(ended)) kill_orphans(keeper);
            status = exit_code(ended);
        }
        return *status;
    }
};

Child::Child(const Program& program) : state_(std::make_unique<State>()) {
    ignore_broken_pipes();
    Pipe input;
    Pipe output;
    Pipe errors;
    int sockets[2];
    if (::socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, sockets) != 0) {
        throw Failure{std::strerror(errno)};
    }
    state_->control.reset(sockets[0]);
    base::Descriptor keeper_socket{sockets[1]};

    std::map<int, int> descriptors = program.descriptors;
    descriptors[0] = input.reading.get();
    descriptors[1] = output.writing.get();
    descriptors[2] = errors.writing.get();
    const int control = descriptors.rbegin()->first + 1;
    descriptors[control] = keeper_socket.get();
    if (shared_descriptor >= 0) descriptors[control + 1] = shared_descriptor;

    auto arguments = resolved_arguments(program);
    const auto keeper = executable_path().parent_path() / "tavrel-keeper";
    arguments.insert(arguments.begin(), {keeper.string(), std::to_string(control),
                                         std::to_string(program.grace_period.count())});
    state_->keeper = spawn(arguments, descriptors, program);
    keeper_socket.reset();

    keeper::Started started{EPIPE, 0};
    while (::recv(state_->control.get(), &started, sizeof started, 0) < 0 && errno == EINTR)
        continue;
    if (started.error) {
        state_->reap();
        throw Failure{std::strerror(started.error)};
    }
    state_->program = started.id;
    state_->input = std::move(input.writing);
    state_->output = std::move(output.reading);
    state_->errors = std::move(errors.reading);
}

Child::~Child() {
    if (state_) stop();
}

Child::Child(Child&&) noexcept = default;

Child& Child::operator=(Child&& other) noexcept {
    if (state_ && this != &other) stop();
    state_ = std::move(other.state_);
    return *this;
}

bool Child::write(std::string_view bytes) {
    const std::lock_guard lock{state_->write_mutex};
    while (!bytes.empty()) {
        const ssize_t written = ::write(state_->input.get(), bytes.data(), bytes.size());
        if (written < 0 && errno != EINTR) return false;
        if (written > 0) bytes.remove_prefix(static_cast<std::size_t>(written));
    }
    return true;
}

void Child::close_input() {
    const std::lock_guard lock{state_->write_mutex};
    state_->input.reset();
}

int Child::output() const {
    return state_->output.get();
}

int Child::errors() const {
    return state_->errors.get();
}

int Child::input() const {
    return state_->input.get();
}

int Child::end() const {
    return state_->control.get();
}

int Child::id() const {
    return state_->program;
}

std::optional<int> Child::wait_for(std::chrono::milliseconds timeout) {
    const Deadline deadline{timeout};
    pollfd event{state_->control.get(), POLLIN, 0};
    while (::poll(&event, 1, deadline.remaining()) <= 0) {
        if (deadline.passed()) return std::nullopt;
    }
    return state_->reap();
}

int Child::wait() {
    return state_->reap();
}

void Child::stop(std::chrono::milliseconds kill_delay) {
    const keeper::Stop request{
        static_cast<std::uint32_t>(std::clamp<std::int64_t>(kill_delay.count(), 0, 600'000))};
    ::send(state_->control.get(), &request, sizeof request, MSG_NOSIGNAL);
    wait();
}

std::future<int> start_detached(const Program& program) {
    return start_detached(program, {});
}

std::future<int> start_detached(const Program& program, const std::stop_token& stop) {
    const base::Descriptor nothing{::open("/dev/null", O_RDWR | O_CLOEXEC)};
    std::map<int, int> descriptors = program.descriptors;
    for (const int standard : {0, 1, 2})
        descriptors[standard] = nothing.get();
    const pid_t id = spawn(resolved_arguments(program), descriptors, program);
    std::promise<int> promise;
    auto outcome = promise.get_future();
    std::thread{[id, stop, promise = std::move(promise)]() mutable {
        {
            // The id can't pass to another process before waitpid() below, so kill() hits the right one.
            const std::stop_callback killing{stop, [id] { ::kill(id, SIGKILL); }};
            siginfo_t ended;
            while (::waitid(P_PID, static_cast<id_t>(id), &ended, WEXITED | WNOWAIT) < 0 && errno == EINTR)
                continue;
        }
        int status = 0;
        while (::waitpid(id, &status, 0) < 0 && errno == EINTR)
            continue;
        promise.set_value(exit_code(status));
    }}.detach();
    return outcome;
}

}  // namespace platform

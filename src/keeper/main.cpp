// Runs one program and ends all its descendants: when the program ends, when the app asks for it, and when
// the app dies.
//
// Usage: tavrel-keeper CONTROL GRACE_PERIOD PROGRAM ARGUMENT…
// CONTROL is the descriptor of the control socket (platform/keeper.h). The program gets none of the
// descriptors from CONTROL on. GRACE_PERIOD is the time in milliseconds in which the program may exit by
// itself before it is sent signals. The exit status is the program's.
//
// As a child subreaper, this process becomes the parent of all orphans below it. It signals only children
// that it has not waited for yet, so a process id can't have passed to another process.

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <dirent.h>
#include <fcntl.h>
#include <initializer_list>
#include <poll.h>
#include <sys/prctl.h>
#include <sys/signalfd.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include "platform/keeper.h"

namespace {

using namespace platform::keeper;

// Time limit in milliseconds. A process that can't be killed (another user's, or stuck in the kernel) must
// not block the app forever.
constexpr std::int64_t kill_timeout = 5000;

std::int64_t now() {
    timespec time{};
    ::clock_gettime(CLOCK_MONOTONIC, &time);
    return time.tv_sec * 1000 + time.tv_nsec / 1'000'000;
}

sigset_t set_of(std::initializer_list<int> signals) {
    sigset_t set;
    ::sigemptyset(&set);
    for (const int signal : signals)
        ::sigaddset(&set, signal);
    return set;
}

// Starts the program with vfork(): the parent sleeps until exec has succeeded or failed, and shares its
// memory, so `error` needs no pipe.
pid_t start(char** arguments, const sigset_t& signals, volatile int& error) {
    const pid_t program = ::vfork();
    if (program != 0) {
        if (program < 0) error = errno;
        return program;
    }
    ::setsid();
    ::prctl(PR_SET_PDEATHSIG, SIGKILL);
    ::sigprocmask(SIG_SETMASK, &signals, nullptr);
    ::execv(arguments[0], arguments);
    error = errno;
    ::_exit(127);
}

// Whether the program has ended. Reaps ended orphans but not the program, which keeps its group id taken.
bool has_ended(pid_t program) {
    for (;;) {
        siginfo_t ended{};
        if (::waitid(P_ALL, 0, &ended, WEXITED | WNOHANG | WNOWAIT) != 0) return true;
        if (ended.si_pid == 0) return false;
        if (ended.si_pid == program) return true;
        ::waitpid(ended.si_pid, nullptr, 0);
    }
}

pid_t parent_of(const char* process) {
    char path[300];
    char text[512];
    std::snprintf(path, sizeof path, "/proc/%s/stat", process);
    const int file = ::open(path, O_RDONLY | O_CLOEXEC);
    if (file < 0) return 0;
    const ssize_t length = ::read(file, text, sizeof text - 1);
    ::close(file);
    text[length > 0 ? length : 0] = '\0';
    // The program's name may contain any character, even a parenthesis.
    const char* const name_end = std::strrchr(text, ')');
    int parent = 0;
    return name_end && std::sscanf(name_end, ") %*c %d", &parent) == 1 ? parent : 0;
}

void kill_children() {
    DIR* const processes = ::opendir("/proc");
    if (!processes) return;
    while (const dirent* const entry = ::readdir(processes)) {
        if (entry->d_name[0] < '1' || entry->d_name[0] > '9') continue;
        if (parent_of(entry->d_name) == ::getpid()) ::kill(std::atoi(entry->d_name), SIGKILL);
    }
    ::closedir(processes);
}

// Kills remaining descendants until none is left or time runs out. Orphans are reparented to this process, so
// each round reaches the next generation.
void kill_orphans() {
    const sigset_t child_ended = set_of({SIGCHLD});
    const std::int64_t begin = now();
    const std::int64_t deadline = begin + kill_timeout;
    for (;;) {
        pid_t ended = 0;
        while ((ended = ::waitpid(-1, nullptr, WNOHANG)) > 0)
            continue;
        if (ended < 0 || now() > deadline) return;
        // Waits 10 ms first: the last process is usually ending already, and searching all takes time.
        if (now() - begin >= 10) kill_children();
        const timespec moment{0, 10'000'000};
        ::sigtimedwait(&child_ended, nullptr, &moment);
    }
}

// Returns when the program has ended, or could not be killed. After a stop request, a signal or the app's
// death, gives the program `grace_period` milliseconds, then sends SIGTERM and finally SIGKILL.
void watch(pid_t program, int control, int signals, std::int64_t grace_period) {
    enum { running, in_grace_period, terminating, killed } state = running;
    std::int64_t deadline = 0;
    std::int64_t kill_delay = 0;
    const auto send_sigterm = [&] {
        if (kill_delay > 0) ::kill(-program, SIGTERM);
        deadline = now() + kill_delay;
        state = terminating;
    };
    const auto stop = [&](std::int64_t requested_delay) {
        kill_delay = state == running ? requested_delay : std::min(kill_delay, requested_delay);
        if (state == terminating) deadline = std::min(deadline, now() + requested_delay);
        if (state != running) return;
        deadline = now() + grace_period;
        state = in_grace_period;
        if (grace_period == 0) send_sigterm();
    };
    while (!has_ended(program)) {
        const std::int64_t left = deadline - now();
        if (state == killed && left <= 0) return;
        if (state == in_grace_period && left <= 0) {
            send_sigterm();
            continue;
        }
        if (state == terminating && left <= 0) {
            ::kill(-program, SIGKILL);
            state = killed;
            deadline = now() + kill_timeout;
            continue;
        }
        pollfd events[] = {{control, POLLIN, 0}, {signals, POLLIN, 0}};
        ::poll(events, 2, state == running ? -1 : static_cast<int>(left));
        if (events[0].revents) {
            Stop request{};
            const bool is_request = ::recv(control, &request, sizeof request, 0) == sizeof request;
            stop(is_request ? request.kill_delay : default_kill_delay);
            if (!is_request) control = -1;
        }
        signalfd_siginfo signal{};
        if (events[1].revents && ::read(signals, &signal, sizeof signal) == sizeof signal &&
            signal.ssi_signo != SIGCHLD) {
            stop(default_kill_delay);
        }
    }
}

int exit_code(int status) {
    return WIFSIGNALED(status) ? 128 + WTERMSIG(status) : WEXITSTATUS(status);
}

}  // namespace

int main(int count, char** arguments) {
    if (count < 4) {
        std::fputs("tavrel-keeper is started by Tavrel\n", stderr);
        return 2;
    }
    const int control = std::atoi(arguments[1]);
    ::close_range(control, ~0U, CLOSE_RANGE_CLOEXEC);
    ::prctl(PR_SET_CHILD_SUBREAPER, 1);
    char id[16];
    std::snprintf(id, sizeof id, "%d", ::getpid());
    ::setenv(id_variable, id, 1);

    const sigset_t watched = set_of({SIGCHLD, SIGTERM, SIGINT, SIGHUP});
    sigset_t original_mask;
    ::sigprocmask(SIG_BLOCK, &watched, &original_mask);
    const int signals =
        ::fcntl(::signalfd(-1, &watched, SFD_CLOEXEC | SFD_NONBLOCK), F_DUPFD_CLOEXEC, control);

    volatile int error = 0;
    const pid_t program = start(arguments + 3, original_mask, error);
    const Started report{error, program};
    ::send(control, &report, sizeof report, MSG_NOSIGNAL);
    if (error) return 127;

    ::close_range(0, control - 1, 0);
    watch(program, control, signals, std::atoi(arguments[2]));
    ::kill(-program, SIGKILL);
    int status = SIGKILL;
    ::waitpid(program, &status, WNOHANG);
    kill_orphans();
    return exit_code(status);
}

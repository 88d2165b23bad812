// Starts one program and lets nothing of it survive: neither its own end, nor the app's word, nor the app's
// death. It is started as "tavrel-keeper CONTROL FINISHING PROGRAM ARGUMENT…" and ends with the program's
// exit code. Descriptors from CONTROL on are its own: the program gets none of them. FINISHING is how many
// milliseconds it gets to end by itself before it is made to.
//
// Every orphan below it becomes its child (child subreaper). It signals only children that it has not waited
// for yet, so a process id can never have passed on to a stranger.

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

// A process that cannot be killed (another user's, or stuck in the kernel) must not hold the app up for ever.
constexpr std::int64_t longest_dying = 5000;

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

// The parent sleeps until the program runs or has failed, and shares its memory, so `error` needs no pipe.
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

// Collects orphans that have ended; the program itself stays, and so does its process group's number.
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
    // The name before it may hold anything, a bracket included.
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

// What lost its parent becomes a child of this process, so each round reaches one generation further.
void end_strays() {
    const sigset_t child_ended = set_of({SIGCHLD});
    const std::int64_t begin = now();
    const std::int64_t give_up = begin + longest_dying;
    for (;;) {
        pid_t ended = 0;
        while ((ended = ::waitpid(-1, nullptr, WNOHANG)) > 0)
            continue;
        if (ended < 0 || now() > give_up) return;
        // Most often the last one is ending already, and all processes of the computer are many.
        if (now() - begin >= 10) kill_children();
        const timespec moment{0, 10'000'000};
        ::sigtimedwait(&child_ended, nullptr, &moment);
    }
}

// Until the program has ended, by itself or because it had to.
void watch(pid_t program, int control, int signals, std::int64_t finishing) {
    enum { running, left_alone, asked, killed } state = running;
    std::int64_t deadline = 0;
    std::int64_t patience = 0;
    const auto ask = [&] {
        if (patience > 0) ::kill(-program, SIGTERM);
        deadline = now() + patience;
        state = asked;
    };
    const auto stop = [&](std::int64_t given) {
        patience = state == running ? given : std::min(patience, given);
        if (state == asked) deadline = std::min(deadline, now() + given);
        if (state != running) return;
        deadline = now() + finishing;
        state = left_alone;
        if (finishing == 0) ask();
    };
    while (!has_ended(program)) {
        const std::int64_t left = deadline - now();
        if (state == killed && left <= 0) return;
        if (state == left_alone && left <= 0) {
            ask();
            continue;
        }
        if (state == asked && left <= 0) {
            ::kill(-program, SIGKILL);
            state = killed;
            deadline = now() + longest_dying;
            continue;
        }
        pollfd events[] = {{control, POLLIN, 0}, {signals, POLLIN, 0}};
        ::poll(events, 2, state == running ? -1 : static_cast<int>(left));
        if (events[0].revents) {
            Stop request{};
            const bool told = ::recv(control, &request, sizeof request, 0) == sizeof request;
            stop(told ? request.patience : usual_patience);
            if (!told) control = -1;
        }
        signalfd_siginfo signal{};
        if (events[1].revents && ::read(signals, &signal, sizeof signal) == sizeof signal &&
            signal.ssi_signo != SIGCHLD) {
            stop(usual_patience);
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
    ::setenv(mark, id, 1);

    const sigset_t watched = set_of({SIGCHLD, SIGTERM, SIGINT, SIGHUP});
    sigset_t usual;
    ::sigprocmask(SIG_BLOCK, &watched, &usual);
    const int signals =
        ::fcntl(::signalfd(-1, &watched, SFD_CLOEXEC | SFD_NONBLOCK), F_DUPFD_CLOEXEC, control);

    volatile int error = 0;
    const pid_t program = start(arguments + 3, usual, error);
    const Started report{error, program};
    ::send(control, &report, sizeof report, MSG_NOSIGNAL);
    if (error) return 127;

    ::close_range(0, control - 1, 0);
    watch(program, control, signals, std::atoi(arguments[2]));
    ::kill(-program, SIGKILL);
    int status = SIGKILL;
    ::waitpid(program, &status, WNOHANG);
    end_strays();
    return exit_code(status);
}

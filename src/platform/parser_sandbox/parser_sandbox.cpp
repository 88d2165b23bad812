#include "platform/parser_sandbox/parser_sandbox.h"

#include <cerrno>
#include <cstdlib>
#include <fcntl.h>
#include <seccomp.h>
#include <sys/resource.h>
#include <unistd.h>

namespace parser_sandbox {

namespace {

void limit(__rlimit_resource resource, rlim_t max) {
    const rlimit both{max, max};
    if (::setrlimit(resource, &both) != 0) std::exit(failed);
}

}  // namespace

void enter_sandbox(const Requirements& requirements) {
    limit(RLIMIT_AS, requirements.memory);
    limit(RLIMIT_CPU, 60);
    limit(RLIMIT_FSIZE, 0);
    limit(RLIMIT_CORE, 0);
    const auto filter = ::seccomp_init(SCMP_ACT_ERRNO(EPERM));
    if (!filter) std::exit(failed);
    int error = 0;
    for (const int call :
         {SCMP_SYS(read),          SCMP_SYS(pread64),      SCMP_SYS(write),          SCMP_SYS(close),
          SCMP_SYS(fstat),         SCMP_SYS(newfstatat),   SCMP_SYS(statx),          SCMP_SYS(lseek),
          SCMP_SYS(access),        SCMP_SYS(faccessat2),   SCMP_SYS(readlink),       SCMP_SYS(getdents64),
          SCMP_SYS(mmap),          SCMP_SYS(munmap),       SCMP_SYS(mremap),         SCMP_SYS(mprotect),
          SCMP_SYS(madvise),       SCMP_SYS(brk),          SCMP_SYS(futex),          SCMP_SYS(exit),
          SCMP_SYS(exit_group),    SCMP_SYS(rt_sigaction), SCMP_SYS(rt_sigprocmask), SCMP_SYS(rt_sigreturn),
          SCMP_SYS(clock_gettime), SCMP_SYS(getrandom),    SCMP_SYS(getpid),         SCMP_SYS(gettid),
          SCMP_SYS(tgkill),        SCMP_SYS(sched_yield)})
        error |= ::seccomp_rule_add(filter, SCMP_ACT_ALLOW, call, 0);
    for (const int call : {SCMP_SYS(clone), SCMP_SYS(clone3), SCMP_SYS(set_robust_list), SCMP_SYS(rseq),
                           SCMP_SYS(sched_getaffinity)}) {
        if (requirements.threads) error |= ::seccomp_rule_add(filter, SCMP_ACT_ALLOW, call, 0);
    }
    error |= ::seccomp_rule_add(filter, SCMP_ACT_ALLOW, SCMP_SYS(openat), 1,
                                SCMP_A2(SCMP_CMP_MASKED_EQ, O_ACCMODE | O_CREAT | O_TRUNC, O_RDONLY));
    if (error != 0 || ::seccomp_load(filter) != 0) std::exit(failed);
}

std::string read_input() {
    std::string bytes;
    char piece[65'536];
    while (true) {
        const ssize_t count = ::read(STDIN_FILENO, piece, sizeof piece);
        if (count == 0) return bytes;
        if (count > 0)
            bytes.append(piece, static_cast<std::size_t>(count));
        else if (errno != EINTR)
            std::exit(failed);
    }
}

void write_output(std::string_view rest) {
    while (!rest.empty()) {
        const ssize_t count = ::write(STDOUT_FILENO, rest.data(), rest.size());
        if (count < 0 && errno != EINTR) std::exit(failed);
        if (count > 0) rest.remove_prefix(static_cast<std::size_t>(count));
    }
}

}  // namespace parser_sandbox

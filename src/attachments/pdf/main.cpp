// Writes the text of the PDF on standard input to standard output, at most as many characters as the argument
// says. Exits 1 when there is none to read.
#include <cerrno>
#include <cstdlib>
#include <fcntl.h>
#include <memory>
#include <poppler/cpp/poppler-document.h>
#include <poppler/cpp/poppler-global.h>
#include <poppler/cpp/poppler-page.h>
#include <seccomp.h>
#include <string>
#include <string_view>
#include <sys/resource.h>
#include <unistd.h>

namespace {

constexpr int unreadable = 1;
constexpr int failed = 2;

void limit(__rlimit_resource resource, rlim_t most) {
    const rlimit both{most, most};
    if (::setrlimit(resource, &both) != 0) std::exit(failed);
}

// From here on it can read and compute, and tell what it found. PDF readers have had holes.
void give_up_rights() {
    limit(RLIMIT_AS, rlim_t{1} << 30);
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

}  // namespace

int main(int count, char** arguments) {
    if (count != 2) return failed;
    std::size_t left = std::strtoull(arguments[1], nullptr, 10);
    const std::string bytes = read_input();
    give_up_rights();
    poppler::set_debug_error_function([](const std::string&, void*) {}, nullptr);
    const std::unique_ptr<poppler::document> document{
        poppler::document::load_from_raw_data(bytes.data(), static_cast<int>(bytes.size()))};
    if (!document || document->is_locked()) return unreadable;
    for (int number = 0; number < document->pages() && left > 0; ++number) {
        const std::unique_ptr<poppler::page> page{document->create_page(number)};
        if (!page) continue;
        poppler::ustring text = page->text();
        if (text.size() > left) text.resize(left);
        left -= text.size();
        const poppler::byte_array utf8 = text.to_utf8();
        write_output({utf8.data(), utf8.size()});
    }
}

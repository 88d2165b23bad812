// Build tool that prints the seccomp filter for confined programs as a C++ header. So the app itself doesn't
// need libseccomp to start them.
#include <cerrno>
#include <cstdint>
#include <cstdio>
#include <initializer_list>
#include <sched.h>
#include <seccomp.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

scmp_filter_ctx filter;
bool failed = false;

template <class... Comparisons>
void refuse(int error, int call, Comparisons... comparisons) {
    const scmp_arg_cmp all[] = {comparisons..., {}};
    failed |= seccomp_rule_add_array(filter, SCMP_ACT_ERRNO(error), call, sizeof...(comparisons), all) != 0;
}

scmp_arg_cmp has_bits(unsigned argument, std::uint64_t mask, std::uint64_t value) {
    return {argument, SCMP_CMP_MASKED_EQ, mask, value};
}

void refuse_calls() {
    // System calls that namespaces don't isolate, or that expose much of the kernel and that no build needs.
    for (const int call : {SCMP_SYS(add_key), SCMP_SYS(keyctl), SCMP_SYS(request_key), SCMP_SYS(syslog),
                           SCMP_SYS(acct), SCMP_SYS(quotactl), SCMP_SYS(bpf), SCMP_SYS(perf_event_open),
                           SCMP_SYS(userfaultfd), SCMP_SYS(mount), SCMP_SYS(umount2), SCMP_SYS(pivot_root),
                           SCMP_SYS(chroot), SCMP_SYS(setns), SCMP_SYS(unshare), SCMP_SYS(open_by_handle_at)})
        refuse(EPERM, call);
    // ENOSYS makes libraries fall back to the older call, whose arguments a filter can check.
    constexpr int fchmodat2 = 452;
    for (const int call :
         {SCMP_SYS(clone3), SCMP_SYS(io_uring_setup), SCMP_SYS(io_uring_enter), SCMP_SYS(io_uring_register),
          SCMP_SYS(open_tree), SCMP_SYS(move_mount), SCMP_SYS(fsopen), SCMP_SYS(fsconfig), SCMP_SYS(fsmount),
          SCMP_SYS(fspick), SCMP_SYS(mount_setattr), fchmodat2})
        refuse(ENOSYS, call);
}

void refuse_arguments() {
    constexpr std::uint64_t whole = 0xffffffff;
    constexpr std::uint64_t control_of_consoles = 0x541C;  // TIOCLINUX
    refuse(EPERM, SCMP_SYS(clone), has_bits(0, CLONE_NEWUSER, CLONE_NEWUSER));
    refuse(EPERM, SCMP_SYS(ioctl), has_bits(1, whole, TIOCSTI));
    refuse(EPERM, SCMP_SYS(ioctl), has_bits(1, whole, control_of_consoles));
    // Unix, IPv4, IPv6 and netlink sockets only.
    refuse(EAFNOSUPPORT, SCMP_SYS(socket), scmp_arg_cmp{0, SCMP_CMP_GT, AF_NETLINK, 0});
    for (std::uint64_t family = AF_INET + 1; family < AF_NETLINK; ++family) {
        if (family != AF_INET6)
            refuse(EAFNOSUPPORT, SCMP_SYS(socket), scmp_arg_cmp{0, SCMP_CMP_EQ, family, 0});
    }
    // No setuid and setgid bits: other users could run such a file with the rights of this one.
    for (const std::uint64_t bit : {04000, 02000}) {
        refuse(EPERM, SCMP_SYS(chmod), has_bits(1, bit, bit));
        refuse(EPERM, SCMP_SYS(fchmod), has_bits(1, bit, bit));
        refuse(EPERM, SCMP_SYS(fchmodat), has_bits(2, bit, bit));
    }
}

bool print() {
    std::FILE* const bytes = std::tmpfile();
    if (!bytes || seccomp_export_bpf(filter, fileno(bytes)) != 0 || std::fseek(bytes, 0, SEEK_SET) != 0)
        return false;
    std::puts("#pragma once\n\nnamespace platform {\n\ninline constexpr unsigned char system_calls[] = {");
    for (int byte; (byte = std::fgetc(bytes)) != EOF;)
        std::printf("%d,", byte);
    std::fclose(bytes);
    return std::puts("\n};\n\n}  // namespace platform") >= 0;
}

}  // namespace

int main() {
    filter = seccomp_init(SCMP_ACT_ALLOW);
    refuse_calls();
    refuse_arguments();
    failed |= !print();
    seccomp_release(filter);
    return failed;
}

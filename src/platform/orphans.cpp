#include "platform/orphans.h"

#include <charconv>
#include <csignal>
#include <thread>

#include "base/failure.h"
#include "base/files.h"
#include "platform/deadline.h"
#include "platform/keeper.h"

extern "C" {  // missing in the header of glibc 2.36
#include <sys/pidfd.h>
}

namespace platform {

namespace {

constexpr std::chrono::seconds kill_timeout{5};

bool has_variable(const std::filesystem::path& process, const std::string& variable) {
    constexpr std::size_t max_bytes = 8 << 20;
    try {
        return ('\0' + base::read_file(process / "environ", max_bytes)).find(variable) != std::string::npos;
    } catch (const Failure&) {
        return false;  // another user's process, or gone
    }
}

}  // namespace

void kill_orphans(pid_t keeper) {
    const std::string variable =
        '\0' + std::string{keeper::id_variable} + '=' + std::to_string(keeper) + '\0';
    const Deadline deadline{kill_timeout};
    for (bool found = true; found && !deadline.passed();) {
        found = false;
        for (const std::filesystem::path& process : base::entries_of("/proc")) {
            const std::string name = process.filename();
            pid_t id = 0;
            if (std::from_chars(name.data(), name.data() + name.size(), id).ec != std::errc{} ||
                !has_variable(process, variable))
                continue;
            // Checks again: the id could pass to another process before pidfd_open(), but not after it.
            const base::Descriptor opened{::pidfd_open(id, 0)};
            if (!opened || !has_variable(process, variable)) continue;
            ::pidfd_send_signal(opened.get(), SIGKILL, nullptr, 0);
            found = true;
        }
        if (found) std::this_thread::sleep_for(std::chrono::milliseconds{10});
    }
}

}  // namespace platform

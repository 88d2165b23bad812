#include "platform/strays.h"

#include <charconv>
#include <csignal>
#include <thread>

#include "base/failure.h"
#include "base/files.h"
#include "platform/keeper.h"
#include "platform/waiting.h"

extern "C" {  // missing in the header of glibc 2.36
#include <sys/pidfd.h>
}

namespace platform {

namespace {

constexpr std::chrono::seconds longest_dying{5};

bool carries(const std::filesystem::path& process, const std::string& mark) {
    constexpr std::size_t most = 8 << 20;
    try {
        return ('\0' + base::read_file(process / "environ", most)).find(mark) != std::string::npos;
    } catch (const Failure&) {
        return false;  // another user's process, or gone
    }
}

}  // namespace

void end_strays(pid_t keeper) {
    const std::string mark = '\0' + std::string{keeper::mark} + '=' + std::to_string(keeper) + '\0';
    const Deadline deadline{longest_dying};
    for (bool found = true; found && !deadline.passed();) {
        found = false;
        for (const std::filesystem::path& process : base::entries_of("/proc")) {
            const std::string name = process.filename();
            pid_t id = 0;
            if (std::from_chars(name.data(), name.data() + name.size(), id).ec != std::errc{} ||
                !carries(process, mark))
                continue;
            // Checks again: the id could pass to another process before pidfd_open(), but not after it.
            const base::Descriptor opened{::pidfd_open(id, 0)};
            if (!opened || !carries(process, mark)) continue;
            ::pidfd_send_signal(opened.get(), SIGKILL, nullptr, 0);
            found = true;
        }
        if (found) std::this_thread::sleep_for(std::chrono::milliseconds{10});
    }
}

}  // namespace platform

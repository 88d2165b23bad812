#include "platform/process.h"

#include <limits>
#include <poll.h>
#include <sstream>
#include <unistd.h>

#include "base/failure.h"
#include "base/files.h"

extern "C" {  // missing in the header of glibc 2.36
#include <sys/pidfd.h>
}

namespace platform {

namespace {

constexpr std::int64_t clock_tolerance = 60;
constexpr std::size_t max_bytes = 4 << 20;  // bytes; with thousands of interrupts, /proc/stat is long

std::int64_t number_after(const std::string& text, std::size_t begin, int words_between) {
    std::istringstream rest{text.substr(begin)};
    std::string word;
    for (int i = 0; i < words_between; ++i)
        rest >> word;
    std::int64_t number = 0;
    rest >> number;
    return number;
}

// Returns the start time of the process in seconds since 1970, 0 if unknown.
std::int64_t start_time_of(std::int64_t id) {
    const std::string process = base::read_file("/proc/" + std::to_string(id) + "/stat", max_bytes);
    const std::string system = base::read_file("/proc/stat", max_bytes);
    // The program's name is in parentheses and may itself contain some.
    const std::size_t name_end = process.rfind(')');
    const std::size_t boot = system.find("\nbtime ");
    if (name_end == std::string::npos || boot == std::string::npos) return 0;
    const std::int64_t ticks = number_after(process, name_end + 1, 19);
    return number_after(system, boot, 1) + ticks / ::sysconf(_SC_CLK_TCK);
}

}  // namespace

bool is_running(std::int64_t id, std::int64_t at) {
    if (id <= 0 || id > std::numeric_limits<pid_t>::max()) return false;
    const base::Descriptor process{::pidfd_open(static_cast<pid_t>(id), 0)};
    pollfd end{process.get(), POLLIN, 0};
    if (!process || ::poll(&end, 1, 0) != 0) return false;  // gone, or a zombie
    try {
        return start_time_of(id) <= at + clock_tolerance;
    } catch (const Failure&) {
        return true;
    }
}

}  // namespace platform

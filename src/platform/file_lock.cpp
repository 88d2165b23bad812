#include "platform/file_lock.h"

#include <cerrno>
#include <csignal>
#include <cstring>
#include <fcntl.h>

#include "base/background.h"
#include "base/failure.h"

namespace platform {

namespace {

base::Descriptor open_lock(const std::filesystem::path& file) {
    base::Descriptor opened{
        ::open(file.c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK, 0600)};
    if (!opened) throw Failure{std::strerror(errno)};
    return opened;
}

// Returns false if another holder has the lock.
bool lock(int descriptor, FileLock::Kind kind, int command) {
    struct flock whole {};
    whole.l_type = kind == FileLock::exclusive ? F_WRLCK : F_RDLCK;
    whole.l_whence = SEEK_SET;
    while (::fcntl(descriptor, command, &whole) != 0) {
        if (errno == EINTR) continue;
        if (errno == EAGAIN || errno == EACCES) return false;
        throw Failure{std::strerror(errno)};
    }
    return true;
}

}  // namespace

std::optional<FileLock> FileLock::try_acquire(const std::filesystem::path& file, Kind kind) {
    auto opened = open_lock(file);
    if (!lock(opened.get(), kind, F_OFD_SETLK)) return std::nullopt;
    return FileLock{std::move(opened)};
}

FileLock FileLock::acquire(const std::filesystem::path& file, Kind kind) {
    auto opened = open_lock(file);
    lock(opened.get(), kind, F_OFD_SETLKW);
    return FileLock{std::move(opened)};
}

std::optional<FileLock> FileLock::acquire(const std::filesystem::path& file, const std::stop_token& stop) {
    if (!stop.stop_possible()) return acquire(file);
    auto lock = try_acquire(file);
    while (!lock && base::wait(std::chrono::milliseconds{20}, stop))
        lock = try_acquire(file);
    return lock;
}

// Requests a read lease, which the kernel grants only if nobody has the file open for writing. Anyone who
// opens it for writing during the lease makes the kernel send SIGURG, which is ignored by default.
bool is_being_written(const std::filesystem::path& file) {
    const base::Descriptor opened{::open(file.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOFOLLOW)};
    return opened && ::fcntl(opened.get(), F_SETSIG, SIGURG) == 0 &&
           ::fcntl(opened.get(), F_SETLEASE, F_RDLCK) != 0 && errno == EAGAIN;
}

}  // namespace platform

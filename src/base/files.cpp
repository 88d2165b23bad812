#include "base/files.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <sys/sendfile.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/failure.h"
#include "base/ids.h"
#include "base/open_files.h"
#include "base/text.h"

namespace base {

namespace {

[[noreturn]] void fail() {
    throw Failure{std::strerror(errno)};
}

// Copies in the kernel, on some file systems without moving any data.
void copy_content(int from, int to, std::uint64_t max_bytes) {
    std::uint64_t copied = 0;
    bool by_range = true;
    while (copied <= max_bytes) {
        const std::size_t wanted = std::min<std::uint64_t>(max_bytes + 1 - copied, 1 << 30);
        const ssize_t count = by_range ? ::copy_file_range(from, nullptr, to, nullptr, wanted, 0)
                                       : ::sendfile(to, from, nullptr, wanted);
        if (count == 0) return;
        if (count > 0)
            copied += static_cast<std::uint64_t>(count);
        else if (by_range && copied == 0)
            by_range = false;  // not supported between these file systems
        else if (errno != EINTR)
            fail();
    }
    throw Failure{"File too large"};
}

// Makes the folder and its subfolders writable; otherwise their entries can't be removed.
void make_writable(const std::filesystem::path& folder) {
    ::chmod(folder.c_str(), 0700);
    std::error_code error;
    for (const std::filesystem::path& entry : entries_of(folder)) {
        if (std::filesystem::symlink_status(entry, error).type() == std::filesystem::file_type::directory)
            make_writable(entry);
    }
}

}  // namespace

void Descriptor::reset(int number) {
    if (number_ >= 0) ::close(number_);
    number_ = number;
}

std::string read_file(const std::filesystem::path& path, std::size_t max_bytes, bool follow_symlinks) {
    // O_NONBLOCK: opening a named pipe without a writer would block before its type can be checked.
    const Descriptor file{
        ::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK | (follow_symlinks ? 0 : O_NOFOLLOW))};
    struct stat status {};
    if (!file || ::fstat(file.get(), &status) != 0) fail();
    if (!S_ISREG(status.st_mode)) throw Failure{"Not a regular file"};
    if (static_cast<std::size_t>(status.st_size) > max_bytes) throw Failure{"File too large"};
    std::string bytes = read_open_file(file.get(), max_bytes + 1);
    if (bytes.size() > max_bytes) throw Failure{"File too large"};
    return bytes;
}

std::string read_open_file(int file, std::size_t max_bytes) {
    struct stat status {};
    if (::fstat(file, &status) != 0) fail();
    // One byte more than the file's size, so that its end is noticed without growing the buffer.
    std::string bytes(std::min(static_cast<std::size_t>(status.st_size) + 1, max_bytes), '\0');
    std::size_t length = 0;
    while (length < max_bytes) {
        if (length == bytes.size()) bytes.resize(std::min(bytes.size() * 2, max_bytes));
        const ssize_t count = ::read(file, bytes.data() + length, bytes.size() - length);
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) fail();
        if (count == 0) break;
        length += static_cast<std::size_t>(count);
    }
    bytes.resize(length);
    return bytes;
}

void start_writeback(int file) {
    ::sync_file_range(file, 0, 0, SYNC_FILE_RANGE_WRITE);
}

Descriptor open_folder(int top, const std::filesystem::path& inner, bool create) {
    constexpr int flags = O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC;
    Descriptor folder{::openat(top, ".", flags)};
    for (const std::filesystem::path& step : inner) {
        if (!folder) break;
        if (create) ::mkdirat(folder.get(), step.c_str(), 0777);
        folder = Descriptor{::openat(folder.get(), step.empty() ? "." : step.c_str(), flags)};
    }
    return folder;
}

void write_file(const std::filesystem::path& path, std::string_view bytes, int mode) {
    // The temporary name is longer than the original one, and file names are limited to 255 bytes.
    const std::string name{first_bytes(path.filename().native(), 200)};
    const std::string short_name = name.empty() || !is_utf8(name) ? "export" : name;
    const auto temporary_path = path.parent_path() / ("." + short_name + "." + new_uuid() + ".part");
    try {
        const Descriptor file{
            ::open(temporary_path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC | O_NOFOLLOW, mode)};
        if (!file) fail();
        write_all(file.get(), bytes);
        if (::fsync(file.get()) != 0) fail();
        if (::rename(temporary_path.c_str(), path.c_str()) != 0) fail();
    } catch (...) {
        ::unlink(temporary_path.c_str());
        throw;
    }
    sync_folder(temporary_path.parent_path());
}

void sync_file(const std::filesystem::path& file) {
    const Descriptor opened{::open(file.c_str(), O_RDONLY | O_CLOEXEC)};
    if (!opened || ::fsync(opened.get()) != 0) fail();
}

void sync_folder(const std::filesystem::path& folder) {
    const Descriptor opened{
        ::open(folder.empty() ? "." : folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)};
    if (opened) ::fsync(opened.get());
}

void sync_disk_of(const std::filesystem::path& folder) {
    const Descriptor opened{::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)};
    if (opened) ::syncfs(opened.get());
}

void write_all(int file, std::string_view bytes) {
    while (!bytes.empty()) {
        const ssize_t written = ::write(file, bytes.data(), bytes.size());
        if (written < 0 && errno != EINTR) fail();
        if (written > 0) bytes.remove_prefix(static_cast<std::size_t>(written));
    }
}

void copy_file(const std::filesystem::path& source, const std::filesystem::path& target,
               std::uint64_t max_bytes) {
    const Descriptor from{::open(source.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK)};
    struct stat status {};
    if (!from || ::fstat(from.get(), &status) != 0) fail();
    if (!S_ISREG(status.st_mode)) throw Failure{"Not a regular file"};
    // The file has no name until it is complete, so that not even a killed process leaves half of it. Not
    // every file system supports this.
    const std::filesystem::path folder = target.parent_path();
    Descriptor to{::open(folder.empty() ? "." : folder.c_str(), O_WRONLY | O_TMPFILE | O_CLOEXEC, 0600)};
    const bool is_named = !to;
    if (is_named) to.reset(::open(target.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    if (!to) fail();
    try {
        copy_content(from.get(), to.get(), max_bytes);
        const timespec times[] = {status.st_atim, status.st_mtim};
        if (::futimens(to.get(), times) != 0) fail();
        const std::string open_file = "/proc/self/fd/" + std::to_string(to.get());
        if (!is_named &&
            ::linkat(AT_FDCWD, open_file.c_str(), AT_FDCWD, target.c_str(), AT_SYMLINK_FOLLOW) != 0)
            fail();
    } catch (...) {
        if (is_named) ::unlink(target.c_str());
        throw;
    }
}

Descriptor create_unnamed_file(const std::filesystem::path& folder) {
    Descriptor file{::open(folder.c_str(), O_RDWR | O_TMPFILE | O_CLOEXEC, 0600)};
    if (file) return file;
    // Some file systems, such as NFS, don't support O_TMPFILE.
    const std::filesystem::path named = folder / ("." + new_uuid() + ".part");
    file.reset(::open(named.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    if (!file) fail();
    ::unlink(named.c_str());
    return file;
}

Descriptor copy_to_unnamed_file(int file, const std::filesystem::path& folder, std::uint64_t max_bytes) {
    Descriptor copy = create_unnamed_file(folder);
    copy_content(file, copy.get(), max_bytes);
    return copy;
}

void remove_recursively(const std::filesystem::path& path) {
    std::error_code error;
    std::filesystem::path temporary_path = path;
    if (!path.native().ends_with(removed_extension)) {
        temporary_path += removed_extension;
        std::filesystem::remove_all(temporary_path, error);  // left by an interrupted removal
        if (::rename(path.c_str(), temporary_path.c_str()) != 0) return;
    }
    std::filesystem::remove_all(temporary_path, error);
    if (!error) return;
    make_writable(temporary_path);
    std::filesystem::remove_all(temporary_path, error);
}

void make_private_folder(const std::filesystem::path& path) {
    std::error_code error;  // ignored, since mkdir() reports the cause
    if (std::filesystem::is_directory(path, error)) return;
    if (path.has_parent_path() && path.parent_path() != path) make_private_folder(path.parent_path());
    if (::mkdir(path.c_str(), 0700) != 0 && errno != EEXIST) fail();
    if (!std::filesystem::is_directory(path, error)) throw Failure{std::strerror(ENOTDIR)};
}

bool is_inside(const std::filesystem::path& path, const std::filesystem::path& folder) {
    std::error_code error;
    const auto inner = std::filesystem::canonical(path, error);
    if (error) return false;
    const auto outer = std::filesystem::canonical(folder, error);
    if (error) return false;
    const auto [end, unused] = std::mismatch(outer.begin(), outer.end(), inner.begin(), inner.end());
    return end == outer.end();
}

std::vector<std::filesystem::path> entries_of(const std::filesystem::path& folder) {
    std::vector<std::filesystem::path> entries;
    std::error_code error;
    std::filesystem::directory_iterator next{folder, error};
    for (; !error && next != std::filesystem::directory_iterator{}; next.increment(error)) {
        entries.push_back(next->path());
    }
    return entries;
}

}  // namespace base

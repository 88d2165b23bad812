#include "import/streams.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <memory>
#include <sys/stat.h>
#include <unistd.h>

#include "base/failure.h"

namespace imports {

Stream file_stream(base::Descriptor file) {
    const auto opened = std::make_shared<const base::Descriptor>(std::move(file));
    return [opened](char* bytes, std::size_t max_bytes) {
        while (true) {
            const ssize_t count = ::read(opened->get(), bytes, max_bytes);
            if (count >= 0) return static_cast<std::size_t>(count);
            if (errno != EINTR) throw Failure{std::strerror(errno)};
        }
    };
}

Stream bounded(Stream stream, std::uint64_t max_bytes) {
    return [stream = std::move(stream), remaining = max_bytes](char* bytes, std::size_t requested) mutable {
        const std::size_t allowed = std::min<std::uint64_t>(requested, remaining);
        if (allowed == 0) return std::size_t{0};
        const std::size_t count = stream(bytes, allowed);
        remaining -= count;
        return count;
    };
}

std::optional<std::string> read_all(const Stream& stream, std::size_t max_bytes) {
    std::string bytes;
    std::string piece(256 * 1024, '\0');
    while (const std::size_t count = stream(piece.data(), piece.size())) {
        if (count > max_bytes - bytes.size()) return std::nullopt;
        bytes.append(piece, 0, count);
    }
    return bytes;
}

OpenFile open_file(const std::filesystem::path& path, const char* not_opened, const char* not_inspected) {
    // O_NONBLOCK: opening a named pipe would otherwise wait for a writer.
    OpenFile opened{base::Descriptor{::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK)}};
    if (!opened.file) throw Failure{not_opened};
    struct stat status {};
    if (::fstat(opened.file.get(), &status) != 0 || !S_ISREG(status.st_mode)) throw Failure{not_inspected};
    opened.size = static_cast<std::uint64_t>(status.st_size);
    return opened;
}

archives::ArchiveReader open_archive(int file) {
    constexpr std::uint64_t max_members = 100'000;
    auto archive =
        base::or_fail("Invalid or encrypted ZIP", [&] { return archives::module().read(file, max_members); });
    if (!archive) throw Failure{"Archive contains too many entries"};
    return std::move(*archive);
}

Stream open_member(const archives::ArchiveReader& archive, std::size_t member, std::uint64_t max_bytes) {
    return base::or_fail("Unreadable ZIP entry", [&] { return bounded(archive.open(member), max_bytes); });
}

}  // namespace imports

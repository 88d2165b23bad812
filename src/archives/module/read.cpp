#include <algorithm>
#include <fcntl.h>
#include <limits>
#include <memory>
#include <sys/stat.h>
#include <unistd.h>
#include <zstd.h>

#include "archives/module/archive.h"
#include "archives/module/functions.h"
#include "base/failure.h"

namespace archives {

namespace {

std::uint64_t number_at(std::string_view bytes, std::size_t offset, int size) {
    std::uint64_t number = 0;
    for (int i = size; i-- > 0;)
        number = number << 8 | static_cast<unsigned char>(bytes[offset + static_cast<std::size_t>(i)]);
    return number;
}

std::string bytes_at(int file, off_t offset, std::size_t count) {
    std::string bytes(count, '\0');
    const ssize_t read = ::pread(file, bytes.data(), count, offset);
    bytes.resize(static_cast<std::size_t>(std::max<ssize_t>(read, 0)));
    return bytes;
}

// Returns the number of members from the record at the end of the archive, 0 if there is none. libzip would
// read the whole list first.
std::uint64_t member_count(int file) {
    constexpr std::size_t record = 22;
    constexpr std::size_t locator = 20;
    constexpr std::size_t large_record = 56;
    constexpr std::size_t max_comment_size = 0xFFFF;
    constexpr std::uint64_t zip64_marker = 0xFFFF;  // the number is in the ZIP64 record
    struct stat status {};
    if (::fstat(file, &status) != 0) return 0;
    const off_t begin =
        std::max<off_t>(0, status.st_size - static_cast<off_t>(record + max_comment_size + locator));
    const std::string end = bytes_at(file, begin, static_cast<std::size_t>(status.st_size - begin));
    const std::size_t found = end.rfind(std::string_view{"PK\5\6", 4});
    if (found == std::string::npos || found + record > end.size()) return 0;
    const std::uint64_t count = number_at(end, found + 10, 2);
    if (count != zip64_marker || found < locator || !end.substr(found - locator).starts_with("PK\6\7"))
        return count;
    const std::string large =
        bytes_at(file, static_cast<off_t>(number_at(end, found - locator + 8, 8)), large_record);
    return large.size() == large_record ? number_at(large, 32, 8) : 0;
}

struct ZstdReader {
    Stream packed;
    std::unique_ptr<ZSTD_DCtx, std::size_t (*)(ZSTD_DCtx*)> context{::ZSTD_createDCtx(), &::ZSTD_freeDCtx};
    std::string piece = std::string(::ZSTD_DStreamInSize(), '\0');
    ZSTD_inBuffer input{piece.data(), 0, 0};
    bool is_frame_complete = true;     // not within a frame
    bool has_buffered_output = false;  // `bytes` was full, so the context may hold more

    std::size_t read(char* bytes, std::size_t max_bytes) {
        ZSTD_outBuffer output{bytes, max_bytes, 0};
        while (output.pos == 0 && max_bytes > 0) {
            if (input.pos == input.size && !has_buffered_output) {
                input = {piece.data(), packed(piece.data(), piece.size()), 0};
                if (input.size == 0) {
                    if (!is_frame_complete) throw Failure{"Damaged archive"};
                    break;
                }
            }
            const std::size_t left = ::ZSTD_decompressStream(context.get(), &output, &input);
            if (::ZSTD_isError(left) != 0U) throw Failure{"Damaged archive"};
            is_frame_complete = left == 0;
            has_buffered_output = !is_frame_complete && output.pos == output.size;
        }
        return output.pos;
    }
};

}  // namespace

std::optional<ArchiveReader> read(int file, std::uint64_t max_members) {
    if (member_count(file) > max_members) return std::nullopt;
    const auto archive = std::make_shared<const Archive>(base::Descriptor{::fcntl(file, F_DUPFD_CLOEXEC, 0)});
    if (archive->size() > max_members) return std::nullopt;
    ArchiveReader reading;
    reading.members.reserve(archive->size());
    for (std::uint64_t i = 0; i < archive->size(); ++i)
        reading.members.push_back({archive->name(i), archive->size_of(i)});
    reading.open = [archive](std::size_t member) -> Stream {
        const auto opened = std::make_shared<Member>(archive->open(member));
        return
            [archive, opened](char* bytes, std::size_t max_bytes) { return opened->read(bytes, max_bytes); };
    };
    return reading;
}

Stream unpack_zstd(Stream packed) {
    auto unpacking = std::make_shared<ZstdReader>();
    unpacking->packed = std::move(packed);
    return [unpacking = std::move(unpacking)](char* bytes, std::size_t max_bytes) {
        return unpacking->read(bytes, max_bytes);
    };
}

}  // namespace archives

#include <algorithm>
#include <fcntl.h>
#include <zlib.h>

#include "archives/archives.h"
#include "archives/module/archive.h"
#include "archives/module/functions.h"
#include "base/failure.h"
#include "base/open_files.h"

namespace archives {

namespace {

Archive open(int file) {
    return Archive{base::Descriptor{::fcntl(file, F_DUPFD_CLOEXEC, 0)}};
}

std::vector<MemberInfo> list(int file) {
    const Archive archive = open(file);
    std::vector<MemberInfo> members;
    for (std::uint64_t i = 0; i < archive.size(); ++i)
        members.push_back({archive.name(i), archive.size_of(i)});
    return members;
}

std::uint64_t unpack(int file, std::size_t index, int to, std::uint64_t max_bytes,
                     const std::stop_token& stop) {
    constexpr std::uint64_t writeback_size = 1 << 20;
    const Archive archive = open(file);
    Member member = archive.open(index);
    std::vector<char> piece(256 * 1024);
    std::uint64_t written = 0;
    std::uint64_t writeback_end = 0;
    while (written <= max_bytes) {
        if (stop.stop_requested()) throw Failure{"Stopped"};
        const std::size_t wanted = std::min<std::uint64_t>(piece.size(), max_bytes + 1 - written);
        const std::size_t count = member.read(piece.data(), wanted);
        if (count == 0) break;
        base::write_all(to, {piece.data(), count});
        written += count;
        if (written - writeback_end < writeback_size) continue;
        base::start_writeback(to);
        writeback_end = written;
    }
    return written;
}

std::optional<std::string> unpack_zlib(std::string_view packed, std::size_t max_bytes) {
    std::string unpacked(max_bytes + 1, '\0');
    uLongf size = unpacked.size();
    if (::uncompress(reinterpret_cast<Bytef*>(unpacked.data()), &size,
                     reinterpret_cast<const Bytef*>(packed.data()), packed.size()) != Z_OK ||
        size > max_bytes)
        return std::nullopt;
    unpacked.resize(size);
    return unpacked;
}

std::string pack_gzip(std::string_view bytes) {
    constexpr int level = 4;
    constexpr int gzip = 15 + 16;
    z_stream stream{};
    if (::deflateInit2(&stream, level, Z_DEFLATED, gzip, 8, Z_DEFAULT_STRATEGY) != Z_OK)
        throw std::bad_alloc{};
    std::string packed(::deflateBound(&stream, bytes.size()), '\0');
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(bytes.data()));
    stream.avail_in = static_cast<uInt>(bytes.size());
    stream.next_out = reinterpret_cast<Bytef*>(packed.data());
    stream.avail_out = static_cast<uInt>(packed.size());
    ::deflate(&stream, Z_FINISH);  // one call is enough, as the buffer holds all of it
    packed.resize(stream.total_out);
    ::deflateEnd(&stream);
    return packed;
}

}  // namespace

}  // namespace archives

extern "C" const archives::Functions tavrel_archives{
    .list = archives::list,
    .read = archives::read,
    .unpack_zstd = archives::unpack_zstd,
    .unpack = archives::unpack,
    .pack = archives::pack,
    .unpack_zlib = archives::unpack_zlib,
    .pack_gzip = archives::pack_gzip,
};

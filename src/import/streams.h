#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "archives/archives.h"
#include "base/files.h"

// Bytes from outside, never more of them at once than somebody has asked for.
namespace imports {

using archives::Stream;

Stream file_stream(base::Descriptor file);
Stream bounded(Stream stream, std::uint64_t most);  // ends after that many bytes

// All of it; nothing when there are more bytes.
std::optional<std::string> read_whole(const Stream& stream, std::size_t most);

// A regular file that is opened for reading, and its size.
struct OpenFile {
    base::Descriptor file;
    std::uint64_t size = 0;
};
OpenFile open_file(const std::filesystem::path& path, const char* not_opened, const char* not_inspected);

inline constexpr std::uint64_t gibibyte = std::uint64_t{1} << 30;

// Fails with the sentences for archives that cannot be read or have too many members.
archives::Reading open_archive(int file);
// The member's bytes; fails with the sentence for one that cannot be read.
Stream open_member(const archives::Reading& archive, std::size_t member, std::uint64_t most);

}  // namespace imports

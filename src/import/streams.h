#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "archives/archives.h"
#include "base/files.h"

// Byte streams of files and archive members. They read no more at a time than the caller requests.
namespace imports {

using archives::Stream;

Stream file_stream(base::Descriptor file);
Stream bounded(Stream stream, std::uint64_t max_bytes);  // ends after that many bytes

// Reads the whole stream, nullopt if it is longer than `max_bytes`.
std::optional<std::string> read_all(const Stream& stream, std::size_t max_bytes);

// A regular file opened for reading, and its size.
struct OpenFile {
    base::Descriptor file;
    std::uint64_t size = 0;
};
OpenFile open_file(const std::filesystem::path& path, const char* not_opened, const char* not_inspected);

inline constexpr std::uint64_t gibibyte = std::uint64_t{1} << 30;

// Fails with a message if the archive can't be read or has too many members.
archives::ArchiveReader open_archive(int file);
// Returns the member's bytes. Fails with a message if they can't be read.
Stream open_member(const archives::ArchiveReader& archive, std::size_t member, std::uint64_t max_bytes);

}  // namespace imports

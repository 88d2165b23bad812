// Unpacks the user's ZIP file into a folder. Whatever its entries are called, none is written outside that
// folder.
#include "attachments/documents/unpack.h"

#include <fcntl.h>
#include <unistd.h>

#include "archives/module/archive.h"
#include "attachments/file_names.h"
#include "base/failure.h"
#include "base/files.h"
#include "base/text.h"

namespace attachments {

namespace fs = std::filesystem;
using archives::Archive;
using archives::Member;

namespace {

constexpr std::uint64_t max_entries = 5000;
constexpr std::uint64_t max_bytes = 1 << 30;
constexpr const char* too_much = "A ZIP file can unpack to at most 1 GB";
constexpr const char* cannot_unpack = "Cannot unpack the ZIP file";
constexpr const char* cannot_read = "This ZIP file cannot be unpacked (is it password protected?)";

// Returns the entry's path relative to the target. nullopt if its name is absolute or leads out of the
// target.
std::optional<fs::path> enclosed_path(std::string_view name) {
    if (name.empty() || name[0] == '/' || name[0] == '\\' || has_drive(name)) return std::nullopt;
    std::vector<std::string> parts;
    const std::string with_slashes = base::replace_all(std::string{name}, "\\", "/");
    for (const std::string_view part : base::split(with_slashes, '/')) {
        if (part.empty() || part == ".") continue;
        if (part != "..") {
            parts.push_back(sanitize_file_name(part));
            continue;
        }
        if (parts.empty()) return std::nullopt;
        parts.pop_back();
    }
    return fs::path{base::join(parts, "/")};
}

// Whether macOS has added the entry. It adds metadata for each file, which would crowd the list of files that
// an agent gets.
bool is_macos_metadata(std::string_view name) {
    return name.starts_with("__MACOSX/") || name == ".DS_Store" || name.ends_with("/.DS_Store");
}

// Writes the member to a file. Returns the number of bytes, at most `limit` + 1.
std::uint64_t write_member(Member member, const fs::path& destination, std::uint64_t limit) {
    const base::Descriptor file{
        ::open(destination.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC | O_NOFOLLOW, 0600)};
    if (!file) throw Failure{cannot_unpack};
    std::vector<char> piece(256 * 1024);
    std::uint64_t written = 0;
    while (written <= limit) {
        const std::size_t wanted = std::min<std::uint64_t>(piece.size(), limit + 1 - written);
        const std::size_t count =
            base::or_fail(cannot_read, [&] { return member.read(piece.data(), wanted); });
        if (count == 0) break;
        // Usually fails because the disk is full.
        base::or_fail("Cannot store attachments", [&] {
            base::write_all(file.get(), {piece.data(), count});
        });
        written += count;
    }
    return written;
}

}  // namespace

void unpack_zip(const fs::path& path, const fs::path& target) {
    base::Descriptor file{::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK)};
    if (!file) throw Failure{"Cannot read the ZIP file"};
    const Archive archive =
        base::or_fail("This ZIP file cannot be opened", [&] { return Archive{std::move(file)}; });
    if (archive.size() > max_entries) throw Failure{"A ZIP file can have at most 5000 files"};
    std::uint64_t claimed = 0;
    for (std::uint64_t i = 0; i < archive.size() && claimed <= max_bytes; ++i)
        claimed += std::min(archive.size_of(i), max_bytes + 1);
    if (claimed > max_bytes) throw Failure{too_much};
    base::or_fail(cannot_unpack, [&] { base::make_private_folder(target); });
    std::uint64_t remaining = max_bytes;  // the claimed sizes may be wrong
    for (std::uint64_t i = 0; i < archive.size(); ++i) {
        const std::string name = archive.name(i);
        if (is_macos_metadata(name)) continue;
        Member member = base::or_fail(cannot_read, [&] { return archive.open(i); });
        const std::optional<fs::path> inner = enclosed_path(name);
        if (!inner) continue;
        const bool is_folder = name.ends_with('/') || name.ends_with('\\');
        const fs::path destination = target / *inner;
        base::or_fail(cannot_unpack, [&] {
            base::make_private_folder(is_folder ? destination : destination.parent_path());
        });
        if (is_folder) continue;
        const std::uint64_t written = write_member(std::move(member), destination, remaining);
        if (written > remaining) throw Failure{too_much};
        remaining -= written;
    }
}

}  // namespace attachments

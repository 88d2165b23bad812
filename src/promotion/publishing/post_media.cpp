#include "promotion/publishing/post_media.h"

#include <algorithm>
#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/failure.h"
#include "base/open_files.h"
#include "base/text.h"
#include "ciphers/ciphers.h"
#include "platform/file_lock.h"

namespace publishing {

namespace {

namespace fs = std::filesystem;

constexpr std::size_t max_files = 4;
constexpr std::uint64_t max_file_bytes = 512ULL << 20;
constexpr std::uint64_t max_total_bytes = 640ULL << 20;

constexpr std::pair<std::string_view, const char*> types[] = {
    {".jpg", "image/jpeg"},  {".jpeg", "image/jpeg"}, {".png", "image/png"},       {".gif", "image/gif"},
    {".webp", "image/webp"}, {".mp4", "video/mp4"},   {".mov", "video/quicktime"}, {".webm", "video/webm"}};

// Checks all files before any is copied. The message names the wrong one.
void check_sizes(const std::vector<std::string>& paths) {
    if (paths.size() > max_files) throw Failure{"A post can include at most four media files"};
    std::uint64_t total_bytes = 0;
    for (const std::string& path : paths) {
        media_type(path);
        struct stat status {};
        if (::stat(path.c_str(), &status) != 0) throw Failure{fmt::format("Media file not found: {}", path)};
        const auto size = static_cast<std::uint64_t>(status.st_size);
        if (size > max_file_bytes) throw Failure{fmt::format("Media file is too large: {}", path)};
        total_bytes += size;
        if (total_bytes > max_total_bytes)
            throw Failure{"The post's pictures and videos are too large together (640 MB at most)"};
    }
}

struct stat status_of(int file) {
    struct stat status {};
    if (::fstat(file, &status) != 0) throw Failure{"Cannot read media size"};
    return status;
}

// The original file, held open. Another program may start to write to it, which check_unchanged() detects.
struct Original : MediaItem {
    Original(const std::string& from, std::uint64_t& remaining_bytes) {
        path = from;
        type = media_type(from);
        constexpr const char* invalid_file = "Media must be non-empty files within the post's size limit";
        if (platform::is_being_written(from)) throw_unreadable();
        // O_NONBLOCK, because opening a pipe without a writer would hang before its type is known.
        file.reset(::open(from.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK));
        if (!file && errno == ELOOP) throw Failure{invalid_file};
        if (!file) throw_unreadable();
        status = status_of(file.get());
        size = static_cast<std::uint64_t>(status.st_size);
        if (!S_ISREG(status.st_mode) || size == 0 || size > std::min(max_file_bytes, remaining_bytes))
            throw Failure{invalid_file};
        remaining_bytes -= size;
    }
    void check_unchanged() const {
        const struct stat now = status_of(file.get());
        if (now.st_size != status.st_size || now.st_mtim.tv_sec != status.st_mtim.tv_sec ||
            now.st_mtim.tv_nsec != status.st_mtim.tv_nsec)
            throw_unreadable();
    }
    [[noreturn]] void throw_unreadable() const {
        throw Failure{fmt::format("Cannot read {}; finish editing it and retry", path.native())};
    }

    struct stat status {};
};

std::vector<Original> open_originals(const std::vector<std::string>& paths) {
    check_sizes(paths);
    std::vector<Original> originals;
    std::uint64_t remaining_bytes = max_total_bytes;
    for (const std::string& path : paths)
        originals.emplace_back(path, remaining_bytes);
    return originals;
}

}  // namespace

const char* media_type(const fs::path& path) {
    const std::string extension = base::ascii_lower(path.extension().native());
    const auto known = std::ranges::find(types, extension, &std::pair<std::string_view, const char*>::first);
    if (known != std::end(types)) return known->second;
    throw Failure{fmt::format("Unsupported media type: {}", base::valid_utf8(path.filename().native()))};
}

std::string MediaItem::name() const {
    const std::string name = display_name.empty() ? path.filename().string() : display_name;
    return name.empty() || !base::is_utf8(name) ? "file" : name;
}

std::string MediaItem::bytes(std::uint64_t from, std::uint64_t length) const {
    std::string bytes(length, '\0');
    std::size_t read = 0;
    while (read < length) {
        const ssize_t count =
            ::pread(file.get(), bytes.data() + read, length - read, static_cast<off_t>(from + read));
        if (count < 0 && errno == EINTR) continue;
        if (count <= 0) throw Failure{"Cannot read approved attachment"};
        read += static_cast<std::size_t>(count);
    }
    return bytes;
}

net::Part MediaItem::range(std::uint64_t from, std::uint64_t length) const {
    if (from > size || length > size - from) throw Failure{"Invalid media upload range"};
    return {.file = file.get(), .offset = from, .length = length};
}

std::vector<MediaItem> open_media(const fs::path& profile, const std::vector<std::string>& paths) {
    std::vector<MediaItem> media;
    for (Original& original : open_originals(paths)) {
        base::Descriptor copy = base::or_fail("Cannot copy selected media", [&] {
            return base::copy_to_unnamed_file(original.file.get(), profile, max_file_bytes);
        });
        original.check_unchanged();
        MediaItem& item = media.emplace_back(std::move(original));
        item.file = std::move(copy);
    }
    return media;
}

MediaDigest digest_media(const std::vector<MediaItem>& media) {
    std::vector<ciphers::NamedFile> files;
    MediaDigest digest;
    for (const MediaItem& item : media) {
        files.push_back({item.path.native(), item.file.get()});
        digest.sizes.push_back(item.size);
    }
    digest.digest =
        base::or_fail("Cannot read approved media", [&] { return ciphers::module().sha256_of_files(files); });
    return digest;
}

std::string read_attachment(const MediaItem& item, std::uint64_t& budget) {
    if (item.size > budget) throw Failure{"Mailbox attachments exceed the size limit"};
    budget -= item.size;
    return item.bytes(0, item.size);
}

}  // namespace publishing

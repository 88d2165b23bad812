#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

#include "base/files.h"
#include "net/http.h"

// The pictures and videos of a post. They are checked, approved and sent as copies without a file name, so
// that nobody can change them in the meantime.
namespace publishing {

struct MediaItem {
    std::filesystem::path path;  // as stored in the post
    std::string type;            // "image/jpeg"
    base::Descriptor file;       // the copy without a name
    std::uint64_t size = 0;
    std::string display_name;  // name for the recipient; empty: that of `path`

    bool is_video() const { return type.starts_with("video/"); }
    std::string name() const;  // for forms and attachments

    std::string bytes(std::uint64_t from, std::uint64_t length) const;

    // Returns a range of the content as a part of a request body. Several can be read at the same time.
    net::Part range(std::uint64_t from, std::uint64_t length) const;
    net::Part whole() const { return range(0, size); }
};

// Returns the MIME type by the file extension, such as "image/png". Fails for types that posts don't support.
const char* media_type(const std::filesystem::path& path);

// Opens at most four files, up to 512 MiB each and 640 MiB together. Fails with the reason if it can't.
std::vector<MediaItem> open_media(const std::filesystem::path& profile,
                                  const std::vector<std::string>& paths);

// Identifies the approved content: the SHA-256 of all paths and bytes, and the sizes, since the digest alone
// doesn't tell where one file ends.
struct MediaDigest {
    std::string digest;
    std::vector<std::uint64_t> sizes;
    friend bool operator==(const MediaDigest&, const MediaDigest&) = default;
};
MediaDigest digest_media(const std::vector<MediaItem>& media);

// Returns the whole content for mail. Subtracts its size from `budget`, and fails if that is too small.
std::string read_attachment(const MediaItem& item, std::uint64_t& budget);

}  // namespace publishing

#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <vector>

#include "base/files.h"
#include "net/http.h"

// The pictures and videos of a post. What is looked at, approved and sent is a copy without a name, so that
// nobody can change it meanwhile.
namespace publishing {

struct MediaItem {
    std::filesystem::path path;  // as the post names it
    std::string type;            // "image/jpeg"
    base::Descriptor file;       // the copy
    std::uint64_t size = 0;
    std::string called;  // by the person, who reads it in letters

    bool is_video() const { return type.starts_with("video/"); }
    std::string name() const;  // for forms and attachments

    std::string bytes(std::uint64_t from, std::uint64_t length) const;

    // Bytes of it as a part of a request's body. Any number of them may be read at once.
    net::Part range(std::uint64_t from, std::uint64_t length) const;
    net::Part whole() const { return range(0, size); }
};

// By the ending of its name: "image/png". Fails for what posts don't take.
const char* media_type(const std::filesystem::path& path);

// At most four, each of 512 MiB and 640 MiB together. Fails with the sentence that says what is wrong.
std::vector<MediaItem> open_media(const std::filesystem::path& profile,
                                  const std::vector<std::string>& paths);

// What an approval holds for: the SHA-256 of each path and all of its bytes, and their sizes, since a digest
// alone doesn't tell where one file ends.
struct MediaDigest {
    std::string digest;
    std::vector<std::uint64_t> sizes;
    friend bool operator==(const MediaDigest&, const MediaDigest&) = default;
};
MediaDigest digest_media(const std::vector<MediaItem>& media);

// All of it, for mail. Takes its size from what may still be attached.
std::string read_attachment(const MediaItem& item, std::uint64_t& budget);

}  // namespace publishing

#include "promotion/publishing/post_media.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "publishing/shop.h"

namespace publishing {
namespace {

class PostMedia : public Shop {
  protected:
    std::vector<MediaItem> open(const std::vector<std::string>& paths) {
        return open_media(test.folder.path, paths);
    }
    std::string error_of(const std::vector<std::string>& paths) {
        return failure_of([&] { open(paths); });
    }
    std::string create_sparse_file(const std::string& name, off_t size) const {
        const std::string path = file(name);
        EXPECT_EQ(::truncate(path.c_str(), size), 0);
        return path;
    }
};

TEST_F(PostMedia, DoNotChangeAfterOpening) {
    const std::string photo = file("a.png", "abc");
    const std::vector<MediaItem> media = open({photo});
    const MediaDigest digest = digest_media(media);
    EXPECT_EQ(digest.digest, base::sha256_hex(photo + "abc"));
    EXPECT_EQ(digest.sizes, std::vector<std::uint64_t>{3});
    file("a.png", "abd");
    EXPECT_EQ(digest_media(media), digest);
    EXPECT_NE(digest_media(open({photo})), digest);
    EXPECT_EQ(digest_media({}).digest, base::sha256_hex(""));

    // Moving bytes from one file to the next doesn't change the digest, so the sizes have to differ.
    const std::string next = file("b.png", "R");
    file("a.png", "P" + next + "Q");
    const MediaDigest first = digest_media(open({photo, next}));
    file("a.png", "P");
    file("b.png", "Q" + next + "R");
    const MediaDigest second = digest_media(open({photo, next}));
    EXPECT_EQ(first.digest, second.digest);
    EXPECT_NE(first, second);
}

TEST_F(PostMedia, MustBeRegularFilesWithinTheSizeLimits) {
    constexpr off_t largest = 512 << 20;
    const std::string photo = file("a.png");
    std::filesystem::create_symlink(photo, files.path / "link.png");
    ::mkfifo((files.path / "pipe.png").c_str(), 0600);
    const std::string invalid_file = "Media must be non-empty files within the post's size limit";
    const std::string gone = files.path / "gone.png";
    const std::string huge = create_sparse_file("huge.mp4", largest + 1);
    EXPECT_EQ(error_of({gone, gone, gone, gone, gone}), "A post can include at most four media files");
    EXPECT_EQ(error_of({gone}), "Media file not found: " + gone);
    EXPECT_EQ(error_of({file("notes.txt")}), "Unsupported media type: notes.txt");
    EXPECT_EQ(error_of({huge}), "Media file is too large: " + huge);
    EXPECT_EQ(
        error_of({create_sparse_file("one.mp4", largest), create_sparse_file("two.mov", (128 << 20) + 1)}),
        "The post's pictures and videos are too large together (640 MB at most)");
    EXPECT_EQ(error_of({file("empty.png", "")}), invalid_file);
    EXPECT_EQ(error_of({files.path / "link.png"}), invalid_file);
    EXPECT_EQ(error_of({files.path / "pipe.png"}), invalid_file);
    const base::Descriptor editor{::open(photo.c_str(), O_WRONLY)};
    EXPECT_EQ(error_of({photo}), "Cannot read " + photo + "; finish editing it and retry");
}

}  // namespace
}  // namespace publishing

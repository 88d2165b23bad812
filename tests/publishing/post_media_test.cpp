#include "promotion/publishing/post_media.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "pictures/convert.h"
#include "pictures/edit.h"
#include "promotion/publishing/origin.h"
#include "publishing/shop.h"

using namespace std::string_literals;

namespace publishing {
namespace {

class PostMedia : public Shop {
  protected:
    std::vector<MediaItem> open(const std::vector<std::string>& paths) {
        return open_media(test.folder.path, paths);
    }
    std::string refusal(const std::vector<std::string>& paths) {
        return failure_of([&] { open(paths); });
    }
    std::string sparse(const std::string& name, off_t size) const {
        const std::string path = file(name);
        EXPECT_EQ(::truncate(path.c_str(), size), 0);
        return path;
    }
};

TEST_F(PostMedia, StayAsTheyWereOpened) {
    const std::string photo = file("a.png", "abc");
    const std::vector<MediaItem> media = open({photo});
    const MediaDigest digest = digest_media(media);
    EXPECT_EQ(digest.digest, base::sha256_hex(photo + "abc"));
    EXPECT_EQ(digest.sizes, std::vector<std::uint64_t>{3});
    file("a.png", "abd");
    EXPECT_EQ(digest_media(media), digest);
    EXPECT_NE(digest_media(open({photo})), digest);
    EXPECT_EQ(digest_media({}).digest, base::sha256_hex(""));

    // What one file loses the next one may not win.
    const std::string next = file("b.png", "R");
    file("a.png", "P" + next + "Q");
    const MediaDigest first = digest_media(open({photo, next}));
    file("a.png", "P");
    file("b.png", "Q" + next + "R");
    const MediaDigest second = digest_media(open({photo, next}));
    EXPECT_EQ(first.digest, second.digest);
    EXPECT_NE(first, second);
}

TEST_F(PostMedia, MustBeWholeFilesOfAFittingSize) {
    constexpr off_t largest = 512 << 20;
    const std::string photo = file("a.png");
    std::filesystem::create_symlink(photo, files.path / "link.png");
    ::mkfifo((files.path / "pipe.png").c_str(), 0600);
    const std::string unfit = "Media must be non-empty files within the post's size limit";
    const std::string gone = files.path / "gone.png";
    const std::string huge = sparse("huge.mp4", largest + 1);
    EXPECT_EQ(refusal({gone, gone, gone, gone, gone}), "A post can include at most four media files");
    EXPECT_EQ(refusal({gone}), "Media file not found: " + gone);
    EXPECT_EQ(refusal({file("notes.txt")}), "Unsupported media type: notes.txt");
    EXPECT_EQ(refusal({huge}), "Media file is too large: " + huge);
    EXPECT_EQ(refusal({sparse("one.mp4", largest), sparse("two.mov", (128 << 20) + 1)}),
              "The post's pictures and videos are too large together (640 MB at most)");
    EXPECT_EQ(refusal({file("empty.png", "")}), unfit);
    EXPECT_EQ(refusal({files.path / "link.png"}), unfit);
    EXPECT_EQ(refusal({files.path / "pipe.png"}), unfit);
    const base::Descriptor editor{::open(photo.c_str(), O_WRONLY)};
    EXPECT_EQ(refusal({photo}), "Cannot read " + photo + "; finish editing it and retry");
}

TEST_F(PostMedia, DontSayWhereTheyWereMade) {
    pictures::write_gradient_backdrop(files.path / "plain.jpg", {60, 40}, {200, 0, 0}, {0, 0, 200});
    const std::string plain = base::read_file(files.path / "plain.jpg", 1 << 20);
    // Lies on its side, and names a place.
    const std::string notes =
        "Exif\0\0II\x2A\0\x08\0\0\0\x01\0\x12\x01\x03\0\x01\0\0\0\x06\0\0\0\0\0\0\0PRAGUE"s;
    const std::string photo = plain.substr(0, 2) + "\xFF\xE1"s + '\0' + static_cast<char>(notes.size() + 2) +
                              notes + plain.substr(2) + "PRAGUE";
    std::vector<MediaItem> media = open({file("photo.jpg", photo)});
    ASSERT_EQ(pictures::picture_size(files.path / "photo.jpg"), (pictures::Size{40, 60}));
    forget_origin(media);
    std::uint64_t budget = 1 << 20;
    const std::string clean = read_attachment(media[0], budget);
    EXPECT_EQ(clean.find("PRAGUE"), std::string::npos);
    file("clean.jpg", clean);
    EXPECT_EQ(pictures::picture_size(files.path / "clean.jpg"), (pictures::Size{40, 60}));
    EXPECT_EQ(pictures::convert_to_jpeg(files.path / "clean.jpg"),
              pictures::convert_to_jpeg(files.path / "photo.jpg"));

    const auto chunk = [](const std::string& kind, const std::string& content) {
        return "\0\0\0"s + static_cast<char>(content.size()) + kind + content + "sums";
    };
    const std::string start = "\x89PNG\r\n\x1A\n" + chunk("IHDR", "size");
    const std::string end = chunk("IDAT", "pixels") + chunk("IEND", "");
    EXPECT_EQ(without_origin(start + chunk("eXIf", "PRAGUE") + end + "PRAGUE"), start + end);

    const auto box = [](const std::string& kind, const std::string& content) {
        return "\0\0\0"s + static_cast<char>(content.size() + 8) + kind + content;
    };
    const auto film = [&](const std::string& notes) {
        return box("ftyp", "isom") + box("moov", box("trak", box("tkhd", "") + notes) + notes) +
               box("mdat", "udta");
    };
    media = open({file("film.mp4", film(box("udta", "place")))});
    forget_origin(media);
    budget = 1 << 20;
    EXPECT_EQ(read_attachment(media[0], budget), film(box("free", "place")));
}

// An agent may have made the film, or got it from anybody.
TEST_F(PostMedia, OfManyBoxesWithinEachOtherEndNothing) {
    std::string film;
    for (std::uint32_t left = 1 << 20; left > 0; left -= 8) {
        for (const int bits : {24, 16, 8, 0})
            film += static_cast<char>(left >> bits);
        film += film.size() == 4 ? "moov" : "trak";
    }
    std::vector<MediaItem> media = open({file("film.mp4", film)});
    forget_origin(media);
    EXPECT_EQ(digest_media(media).sizes, std::vector<std::uint64_t>{film.size()});
}

}  // namespace
}  // namespace publishing

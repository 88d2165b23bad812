#include "promotion/publishing/location_metadata.h"

#include <gmock/gmock.h>

#include "pictures/convert.h"
#include "pictures/edit.h"
#include "publishing/shop.h"

using namespace std::literals;
using testing::HasSubstr;
using testing::Not;

namespace publishing {
namespace {

std::string number(std::uint64_t value, std::size_t length, bool big_endian = true) {
    std::string bytes(length, '\0');
    for (std::size_t i = 0; i < length; ++i, value >>= 8)
        bytes[big_endian ? length - 1 - i : i] = static_cast<char>(value);
    return bytes;
}

// Returns the Exif data of a photo that was taken sideways at 50° 5′ 16″ north.
std::string exif(bool big_endian) {
    const auto n = [=](std::uint64_t value, std::size_t length) { return number(value, length, big_endian); };
    const auto entry = [&](int tag, int type, int count, const std::string& value) {
        return n(tag, 2) + n(type, 2) + n(count, 4) + value;
    };
    std::string latitude;
    for (const int part : {50, 5, 16})
        latitude += n(part, 4) + n(1, 4);
    return (big_endian ? "MM\0*"s : "II*\0"s) + n(8, 4) + n(3, 2) + entry(0x0112, 3, 1, n(6, 2) + n(0, 2)) +
           entry(0x8825, 4, 1, n(54, 4)) + entry(0x9286, 7, 4, "note") + n(0, 4) + std::string(4, '\0') +
           n(2, 2) + entry(1, 2, 2, "N\0\0\0"s) + entry(2, 5, 3, n(84, 4)) + n(0, 4) + latitude;
}
constexpr std::string_view north = "\0\0\0\x32\0\0\0\1\0\0\0\5"sv;
constexpr std::string_view north_backwards = "\x32\0\0\0\1\0\0\0\5\0\0\0"sv;

const std::string xmp =
    "<x:xmpmeta><rdf:RDF><rdf:Description exif:GPSLatitude=\"50,5.2N\" tiff:Make='Phone'>"
    "<photoshop:City>Praha</photoshop:City><dc:creator>Ana</dc:creator></rdf:Description></rdf:RDF></"
    "x:xmpmeta>";

std::string box(std::string_view name, const std::string& content) {
    return number(content.size() + 8, 4) + std::string{name} + content;
}

class LocationMetadata : public Shop {
  protected:
    std::string photo() {
        const std::string path = files.path / "photo.jpg";
        pictures::write_gradient_backdrop(path, {60, 40}, {200, 120, 40}, {20, 60, 50});
        return base::read_file(path, 1 << 20);
    }
    // Returns the file as it is sent. The user's own file must not change.
    std::string prepare_for_sending(const std::string& name, const std::string& bytes) {
        const std::string path = file(name, bytes);
        const std::vector<MediaItem> media = open_media(test.folder.path, {path});
        remove_location(media[0]);
        EXPECT_EQ(base::read_file(path, 1 << 20), bytes) << "the user's own file has changed";
        return media[0].bytes(0, media[0].size);
    }
};

TEST_F(LocationMetadata, IsRemovedFromJpegs) {
    const std::string jpeg = photo();
    const auto app1 = [](const std::string& content) {
        return "\xFF\xE1" + number(content.size() + 2, 2) + content;
    };
    for (const bool big_endian : {true, false}) {
        const std::string notes = app1("Exif\0\0"s + exif(big_endian)) +
                                  app1("http://ns.adobe.com/xap/1.0/\0"s + xmp) + "\xFF\xED" + number(35, 2) +
                                  "Photoshop 3.0\0"s + "8BIM\x04\x04\0\0"s + number(7, 4) + "\x1C\x02\x5A"s +
                                  number(2, 2) + "CZ";
        const std::string before = jpeg.substr(0, 2) + notes + jpeg.substr(2);
        const std::string after = prepare_for_sending("a.jpg", before);
        ASSERT_EQ(after.size(), before.size());
        EXPECT_THAT(before, HasSubstr(big_endian ? north : north_backwards));
        EXPECT_THAT(after, Not(HasSubstr(big_endian ? north : north_backwards)));
        EXPECT_THAT(after, Not(testing::ContainsRegex("50,5|Praha|CZ")));
        EXPECT_THAT(after, testing::AllOf(HasSubstr("note"), HasSubstr("'Phone'"), HasSubstr("Ana")));
        EXPECT_EQ(after.substr(2 + notes.size()), jpeg.substr(2));
        EXPECT_EQ(pictures::picture_size(file("b.jpg", after)), (pictures::Size{40, 60}))
            << "the orientation is kept";
    }
    EXPECT_EQ(prepare_for_sending("plain.jpg", jpeg), jpeg);
}

TEST_F(LocationMetadata, IsRemovedFromPngAndWebp) {
    const std::string png = "\x89PNG\r\n\x1A\n"s + number(13, 4) + "IHDR" + number(1, 4) + number(1, 4) +
                            "\x08\0\0\0\0"s + number(0, 4) + number(exif(true).size(), 4) + "eXIf" +
                            exif(true) + number(0, 4);
    const std::string after = prepare_for_sending("a.png", png);
    EXPECT_EQ(after.size(), png.size());
    EXPECT_THAT(after, Not(HasSubstr(north)));
    EXPECT_EQ(after.substr(29, 4), "\x3A\x7E\x9B\x55") << "the checksum is updated";
    EXPECT_THAT(prepare_for_sending("a.webp",
                                    "RIFF....WEBPEXIF" + number(exif(false).size(), 4, false) + exif(false)),
                Not(HasSubstr(north_backwards)));
}

TEST_F(LocationMetadata, IsRemovedFromVideos) {
    const std::string android = box("\xA9xyz", number(18, 2) + number(0, 2) + "+50.0755+014.4378/");
    const std::string iphone = box("data", number(1, 4) + number(0, 4) + "+50.0755+014.4378+230.123/");
    const std::string name = box("data", number(1, 4) + number(0, 4) + "iPhone 17");
    const std::string film = box("mdat", android);
    const std::string before = box("ftyp", "qt  ") + film + box("moov", box("udta", android + iphone + name));
    const std::string after = prepare_for_sending("a.mov", before);
    EXPECT_EQ(after.size(), before.size());
    EXPECT_THAT(after, testing::AllOf(HasSubstr(film), HasSubstr(name), Not(HasSubstr(iphone))));
    EXPECT_THAT(after.substr(after.find("moov")), Not(HasSubstr("+50")));
}

}  // namespace
}  // namespace publishing

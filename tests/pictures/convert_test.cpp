#include "pictures/convert.h"

#include <cstdio>
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <jpeglib.h>

#include "base/files.h"
#include "store/test_workspace.h"

namespace pictures {
namespace {

namespace fs = std::filesystem;

struct Decoded {
    int width = 0;
    int height = 0;
    std::string pixels;

    // Returns the strongest color at this place, 'w' if there is none.
    char color(int x, int y) const {
        const auto* const pixel =
            reinterpret_cast<const unsigned char*>(pixels.data()) + 3 * (std::ptrdiff_t{y} * width + x);
        if (pixel[0] > 150 && pixel[2] < 100) return 'r';
        if (pixel[2] > 150 && pixel[0] < 100) return 'b';
        return 'w';
    }
};

Decoded decode(const std::string& bytes) {
    jpeg_decompress_struct jpeg{};
    jpeg_error_mgr errors{};
    jpeg.err = jpeg_std_error(&errors);
    jpeg_create_decompress(&jpeg);
    jpeg_mem_src(&jpeg, reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size());
    jpeg_read_header(&jpeg, TRUE);
    jpeg_start_decompress(&jpeg);
    Decoded decoded{static_cast<int>(jpeg.output_width), static_cast<int>(jpeg.output_height), {}};
    decoded.pixels.resize(std::size_t{3} * jpeg.output_width * jpeg.output_height);
    while (jpeg.output_scanline < jpeg.output_height) {
        auto* row = reinterpret_cast<unsigned char*>(decoded.pixels.data()) +
                    std::size_t{3} * jpeg.output_width * jpeg.output_scanline;
        jpeg_read_scanlines(&jpeg, &row, 1);
    }
    jpeg_destroy_decompress(&jpeg);
    return decoded;
}

TEST(Picture, IsConvertedToAnUprightJpegWithinTheSizeLimit) {
    struct {
        const char* file;
        int width, height;
        const char* corners;  // top left, bottom right
    } const cases[] = {
        {"plain.jpg", 40, 20, "rb"},    {"sideways.jpg", 20, 40, "rb"},   {"inks.jpg", 40, 20, "rb"},
        {"clear.png", 40, 20, "rb"},    {"interlaced.png", 40, 20, "rb"}, {"picture.webp", 40, 20, "rb"},
        {"animated.gif", 40, 20, "rb"}, {"large.png", 2000, 1500, "ww"},  {"strip.png", 1, 2000, "ww"},
    };
    for (const auto& [file, width, height, corners] : cases) {
        const auto jpeg = convert_to_jpeg(fs::path{TEST_FILES} / file);
        ASSERT_TRUE(jpeg) << file;
        const Decoded picture = decode(*jpeg);
        EXPECT_EQ(picture.width, width) << file;
        EXPECT_EQ(picture.height, height) << file;
        EXPECT_EQ(picture.color(0, 0), corners[0]) << file;
        EXPECT_EQ(picture.color(width - 1, height - 1), corners[1]) << file;
    }
}

TEST(Picture, InHeicFormatIsConvertedToJpeg) {
    if (!::dlopen("libheif.so.1", RTLD_LAZY)) GTEST_SKIP() << "this system can't read them";
    const auto jpeg = convert_to_jpeg(fs::path{TEST_FILES} / "picture.heic");
    ASSERT_TRUE(jpeg);
    const Decoded picture = decode(*jpeg);
    EXPECT_EQ(picture.width, 40);
    EXPECT_EQ(picture.color(0, 0), 'r');
    EXPECT_EQ(picture.color(39, 19), 'b');

    const auto wide = convert_to_jpeg(fs::path{TEST_FILES} / "wide_colours.heic");
    ASSERT_TRUE(wide);
    EXPECT_NEAR(static_cast<unsigned char>(decode(*wide).pixels[0]), 215, 2);  // 200 in its color profile
}

TEST(Picture, IsConvertedToSeveralSizes) {
    const fs::path large = fs::path{TEST_FILES} / "large.png";
    EXPECT_EQ(picture_size(large), (Size{4000, 3000}));
    EXPECT_EQ(picture_size(fs::path{TEST_FILES} / "sideways.jpg"), (Size{20, 40}));
    EXPECT_FALSE(picture_size(fs::path{TEST_FILES} / "picture.bmp"));
    const auto jpegs = convert_to_jpegs(large, {2000, 480});
    ASSERT_TRUE(jpegs);
    EXPECT_EQ(decode(jpegs->at(0)).width, 2000);
    EXPECT_EQ(decode(jpegs->at(1)).width, 480);
    EXPECT_EQ(decode(jpegs->at(1)).height, 360);
}

TEST(Picture, IsRejectedIfUnreadable) {
    const TestFolder folder;
    const auto refused = [&](const std::string& content) {
        base::write_file(folder.path / "a.jpg", content);
        return !convert_to_jpeg(folder.path / "a.jpg");
    };
    EXPECT_TRUE(refused("a text"));
    EXPECT_FALSE(convert_to_jpeg(folder.path / "gone.jpg"));
    EXPECT_FALSE(convert_to_jpeg(fs::path{TEST_FILES} / "picture.bmp"));
    for (const char* file : {"plain.jpg", "clear.png", "interlaced.png", "picture.webp", "animated.gif"}) {
        const std::string whole = base::read_file(fs::path{TEST_FILES} / file, 1 << 20);
        EXPECT_FALSE(refused(whole)) << file;  // read despite the wrong file extension
        EXPECT_TRUE(refused(whole.substr(0, whole.size() / 3))) << file;
    }
    // A few bytes that declare 60,000 by 60,000 pixels.
    std::string png = base::read_file(fs::path{TEST_FILES} / "clear.png", 1 << 20);
    png.replace(16, 8, std::string{"\0\0\xEA\x60\0\0\xEA\x60", 8});
    EXPECT_TRUE(refused(png));
}

}  // namespace
}  // namespace pictures

#include "pictures/edit.h"

#include "painted.h"
#include "pictures/fitting.h"

namespace pictures {
namespace {

namespace fs = std::filesystem;

const fs::path files{TEST_FILES};

// Red, white and blue from left to right.
Color flag(int x, int) {
    if (x < 200) return red;
    return x < 400 ? white : blue;
}

TEST(PhotoForPosts, IsCroppedAroundItsFocus) {
    EXPECT_EQ(picture_format_size("portrait"), (Size{1080, 1920}));
    EXPECT_EQ(failure_of([] { picture_format_size("Portrait"); }),
              "Choose portrait (9:16), square (1:1), feed (4:5) or landscape (16:9)");
    const Cut cut = fill({4000, 3000}, {1080, 1920});
    EXPECT_EQ(cut.part, (Size{1688, 3000}));
    EXPECT_EQ(cut.left, 1156);

    const TestFolder folder;
    const fs::path photo = folder.path / "photo.jpg";
    const fs::path post = folder.path / "post.jpg";
    paint_picture(photo, {600, 200}, flag);
    const std::pair<double, Color> cases[] = {{0, red}, {0.5, white}, {1, blue}};
    for (const auto& [focus, color] : cases) {
        crop_picture(photo, post, {300, 300}, {focus, 0.5});
        const Picture picture = read_pixels(post);
        EXPECT_EQ(picture.size, (Size{300, 300}));
        expect_color(picture, 6, 6, color);
        expect_color(picture, 293, 293, color);
    }
    // The picture is stored on its side. Upright, its red half is above the blue one.
    crop_picture(files / "sideways.jpg", post, {100, 100}, {0.5, 0});
    expect_color(read_pixels(post), 50, 10, {255, 0, 0});
}

// Rows and columns are enlarged by different code.
TEST(PhotoForPosts, IsEnlargedEquallyInBothDirections) {
    const TestFolder folder;
    const auto shade = [](int x, int y) {
        const auto value = static_cast<Byte>((x * 37 + y * y * 11) % 200 + 20);
        return Color{value, value, value};
    };
    paint_picture(folder.path / "photo.jpg", {20, 20}, shade);
    paint_picture(folder.path / "turned.jpg", {20, 20}, [&](int x, int y) { return shade(y, x); });
    for (const int times : {1, 2, 3, 5}) {
        const auto enlarge = [&](const char* file) {
            return open_picture(folder.path / file, [&](Size photo) {
                return Cut{0, 0, photo, {photo.width * times, photo.height * times}};
            });
        };
        const Picture photo = enlarge("photo.jpg");
        const Picture turned = enlarge("turned.jpg");
        for (int y = 0; y < photo.size.height; ++y) {
            for (int x = 0; x < photo.size.width; ++x)
                ASSERT_NEAR(*photo.at(x, y), *turned.at(y, x), 8) << times << " times, at " << x << ", " << y;
        }
    }
}

TEST(PhotoForPosts, ReportsInvalidFiles) {
    const TestFolder folder;
    base::write_file(folder.path / "text.jpg", "a text");
    std::string jpeg = base::read_file(files / "plain.jpg", 1 << 20);
    base::write_file(folder.path / "cut.jpg", jpeg.substr(0, jpeg.size() - 30));
    const std::size_t height = jpeg.find("\xFF\xC0") + 5;
    jpeg.replace(height, 4, "\x3F\xFF\x3F\xFF");  // 16,383 pixels each way
    base::write_file(folder.path / "huge.jpg", jpeg);
    const std::pair<fs::path, const char*> cases[] = {
        {folder.path / "gone.jpg", "Cannot open picture"},
        {folder.path / "text.jpg", "Picture cannot be decoded"},
        {files / "picture.bmp", "Picture cannot be decoded"},
        {folder.path / "cut.jpg", "Picture is too large or invalid"},
        {folder.path / "huge.jpg", "Picture is too large or invalid"},
    };
    for (const auto& [file, sentence] : cases)
        EXPECT_EQ(failure_of([&] {
                      crop_picture(file, folder.path / "out.jpg", {10, 10});
                  }),
                  sentence)
            << file;
    EXPECT_EQ(failure_of([&] {
                  crop_picture(files / "plain.jpg", folder.path / "none" / "out.jpg", {10, 10});
              }),
              "Cannot create picture output");
}

TEST(PhotoForPosts, IsWhiteWhereItWasTransparent) {
    const TestFolder folder;
    crop_picture(files / "logo.png", folder.path / "post.jpg", {80, 40});
    const Picture post = read_pixels(folder.path / "post.jpg");
    expect_color(post, 5, 5, white);
    expect_color(post, 40, 20, {0, 0, 255});
}

// 200, 100, 100 in a phone's wide color space is a stronger red in sRGB.
TEST(PhotoForPosts, ConvertsItsColorProfileToSrgb) {
    for (const char* file : {"wide_colours.jpg", "wide_colours.png", "wide_colours.webp"}) {
        const Picture picture = read_pixels(files / file);
        const Byte* const pixel = picture.at(20, 10);
        EXPECT_NEAR(pixel[0], 215, 2) << file;
        EXPECT_NEAR(pixel[1], 93, 2) << file;
        EXPECT_NEAR(pixel[2], 97, 2) << file;
    }
}

TEST(Carousel, ContinuesFromSlideToSlide) {
    const TestFolder folder;
    const std::vector<fs::path> slides{folder.path / "1.jpg", folder.path / "2.jpg", folder.path / "3.jpg"};
    paint_picture(folder.path / "photo.jpg", {600, 200}, flag);
    cut_carousel(folder.path / "photo.jpg", slides, {100, 100});
    const Color colors[] = {red, white, blue};
    for (std::size_t i = 0; i < 3; ++i) {
        const Picture slide = read_pixels(slides[i]);
        EXPECT_EQ(slide.size, (Size{100, 100}));
        expect_color(slide, 5, 50, colors[i]);
        expect_color(slide, 94, 50, colors[i]);
    }
}

// The logo is a blue area in the middle half of a transparent picture.
TEST(Logo, IsPlacedAtTheChosenPosition) {
    const TestFolder folder;
    const fs::path picture = folder.path / "picture.jpg";
    struct {
        const char* position;
        unsigned size;
        int x, y;  // center of the logo
    } const cases[] = {
        {"top-left", 20, 140, 90},      {"top-right", 20, 860, 90}, {"bottom-left", 20, 140, 510},
        {"bottom-right", 20, 860, 510}, {"center", 2, 500, 300},    {"Center", 20, 860, 510},
        {"top-left", 90, 240, 140},
    };
    for (const auto& [position, size, x, y] : cases) {
        paint_picture(picture, {1000, 600}, [](int, int) { return grey; });
        add_logo(picture, files / "logo.png", position, size);
        const Picture stamped = read_pixels(picture);
        expect_color(stamped, x, y, {0, 0, 255});
        expect_color(stamped, 500, 20, grey);
        // The transparent pixels of the logo are green, which must not show.
        for (std::size_t i = 0; i < stamped.pixels.size(); i += 3)
            ASSERT_LE(stamped.pixels[i + 1], 150) << position;
    }
    // strip.png is so narrow that it would become far too high at the width of a logo.
    for (const fs::path& logo : {folder.path / "gone.png", files / "strip.png"})
        EXPECT_EQ(failure_of([&] { add_logo(picture, logo, "center", 20); }), "Cannot read the logo");
}

TEST(Backdrop, IsAGradientBetweenTwoColors) {
    const TestFolder folder;
    const fs::path file = folder.path / "backdrop.jpg";
    write_gradient_backdrop(file, {200, 100}, {0, 0, 0}, white);
    const Picture backdrop = read_pixels(file);
    EXPECT_EQ(backdrop.size, (Size{200, 100}));
    expect_color(backdrop, 0, 0, {0, 0, 0});
    expect_color(backdrop, 100, 50, grey);
    expect_color(backdrop, 199, 99, white);
}

TEST(Color, IsParsedFromSixHexDigits) {
    EXPECT_EQ(parse_hex_color("#FFa500"), (Color{255, 165, 0}));
    for (const char* text : {"", "ffa500", "#fff", "#ffa5000", "#ffa50g", "#\xC3\xA9\xC3\xA9\xC3\xA9"})
        EXPECT_EQ(failure_of([&] { parse_hex_color(text); }), "Use a colour like #ffffff") << text;
}

TEST(PhotoForPosts, IsReducedToANetworksLimits) {
    const TestFolder folder;
    const fs::path photo = folder.path / "photo.jpg";
    paint_picture(photo, {600, 200}, [](int x, int y) {
        const auto noise = static_cast<Byte>(x * 7919 + y * 104'729 + x * y * 31);
        return Color{noise, static_cast<Byte>(noise * 5), static_cast<Byte>(noise * 11)};
    });
    const std::string file = base::read_file(photo, 1 << 20);
    ASSERT_GT(file.size(), 20'000u);
    const auto size_with = [&](const Bounds& bounds) {
        const auto jpeg = fit_to_bounds(file, bounds);
        if (!jpeg) return Size{};
        if (bounds.bytes > 0) {
            EXPECT_LE(jpeg->size(), bounds.bytes);
        }
        const fs::path made = folder.path / "made.jpg";
        base::write_file(made, *jpeg);
        return read_pixels(made).size;
    };
    const Size small = size_with({.bytes = 20'000});
    EXPECT_NEAR(small.width, 3 * small.height, 3);
    EXPECT_GT(small.width, 100);
    EXPECT_EQ(size_with({.pixels = 30'000}), (Size{300, 100}));
    EXPECT_EQ(size_with({.widest = 1.5}), (Size{300, 200}));
    EXPECT_EQ(size_with({.bytes = 1 << 20, .pixels = 1'000'000, .widest = 3}), Size{})
        << "a photo within the limits is not changed";
    EXPECT_FALSE(fit_to_bounds("no photo", {.pixels = 1}));
}

}  // namespace
}  // namespace pictures

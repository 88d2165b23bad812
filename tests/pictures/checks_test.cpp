#include <bit>
#include <cmath>

#include "painted.h"
#include "pictures/background.h"
#include "pictures/edit.h"
#include "pictures/palette.h"
#include "pictures/preview.h"
#include "pictures/quality.h"

namespace pictures {
namespace {

namespace fs = std::filesystem;

// Returns a smooth gradient with a checkered pattern of the contrast `edges` on it.
Paint scene(Size size, int kind, int edges) {
    return [=](int x, int y) {
        const double across = 9.0 * x / size.width;
        const double down = 8.0 * y / size.height;
        const int pattern = (x * 40 / size.width + y * 30 / size.height) % 2 * edges;
        const double light = 110 + 70 * std::sin(across * kind / 2 + down) + pattern;
        return Color{static_cast<Byte>(light), static_cast<Byte>(light), static_cast<Byte>(light)};
    };
}

TEST(PhotoQuality, DetectsBlurredPhotosAndNearDuplicates) {
    const TestFolder folder;
    const auto measure = [&](Size size, const Paint& colors) {
        paint_picture(folder.path / "photo.jpg", size, colors);
        return measure_quality(folder.path / "photo.jpg");
    };
    const Quality photo = measure({900, 600}, scene({900, 600}, 2, 40));
    const Quality soft_copy = measure({450, 320}, scene({450, 320}, 2, 0));
    const Quality other = measure({900, 600}, scene({900, 600}, 3, 40));
    EXPECT_EQ(photo.size, (Size{900, 600}));
    EXPECT_GT(photo.sharpness, 100);
    EXPECT_LT(soft_copy.sharpness, 25);
    EXPECT_LE(std::popcount(photo.perceptual_hash ^ soft_copy.perceptual_hash), 5);
    EXPECT_GT(std::popcount(photo.perceptual_hash ^ other.perceptual_hash), 5);

    EXPECT_NEAR(measure({300, 300}, [](int, int) { return Color{30, 30, 30}; }).brightness, 30, 1);
    EXPECT_EQ(measure({2, 600}, scene({2, 600}, 2, 40)).sharpness, 0);
    EXPECT_EQ(failure_of([] { measure_quality(fs::path{TEST_FILES} / "picture.bmp"); }),
              "Picture cannot be decoded");
}

TEST(ProductPhoto, GetsACleanBackground) {
    const TestFolder folder;
    const fs::path photo = folder.path / "photo.jpg";
    const fs::path clean = folder.path / "clean.jpg";
    // The uneven background shows through a hole in the product, which is gray with a dark half.
    const auto product = [](int x, int y) {
        const bool inside = x >= 1000 && x < 2000 && y >= 100 && y < 200;
        const bool hole = x >= 1400 && x < 1500 && y >= 130 && y < 170;
        if (!inside || hole) return Color{static_cast<Byte>(190 + x % 8), 190, 180};
        return x < 1200 ? Color{140, 140, 140} : Color{60, 60, 60};
    };
    paint_picture(photo, {3000, 300}, product);
    EXPECT_EQ(clean_picture_background(photo, clean, white, 30), 89);
    const Picture picture = read_pixels(clean);
    EXPECT_EQ(picture.size, (Size{2000, 200}));
    expect_color(picture, 20, 20, white);
    expect_color(picture, 1980, 180, white);
    // The product's colors now range from black to white.
    EXPECT_LT(*picture.at(1200, 100), 30);
    EXPECT_NEAR(*picture.at(720, 100), 157, 10);
    EXPECT_GT(*picture.at(966, 100), 235);

    paint_picture(photo, {300, 300}, [](int x, int y) { return (x / 10 + y / 10) % 2 ? red : blue; });
    fs::remove(clean);
    EXPECT_TRUE(failure_of([&] {
                    clean_picture_background(photo, clean, white, 30);
                }).starts_with("The background is not plain enough"));
    EXPECT_FALSE(fs::exists(clean));
}

TEST(PostPreview, MarksAreasCoveredByTheNetworksApp) {
    const TestFolder folder;
    const auto preview = [&](Size size, const char* placement) {
        paint_picture(folder.path / "photo.jpg", size, [](int, int) { return white; });
        base::write_file(folder.path / "preview.jpg",
                         render_post_preview(folder.path / "photo.jpg", placement));
        return read_pixels(folder.path / "preview.jpg");
    };
    const Color veiled{238, 85, 85};
    const Picture story = preview({1080, 1920}, "story");
    EXPECT_EQ(story.size, (Size{720, 1280}));
    expect_color(story, 300, 170, veiled);
    expect_color(story, 300, 190, white);
    expect_color(story, 300, 1030, veiled);
    expect_color(story, 630, 800, veiled);
    expect_color(story, 600, 800, white);
    const Picture grid = preview({400, 400}, "grid");
    EXPECT_EQ(grid.size, (Size{720, 720}));
    expect_color(grid, 80, 300, veiled);
    expect_color(grid, 100, 300, white);
    expect_color(grid, 640, 300, veiled);
    expect_color(preview({400, 400}, "Story"), 10, 10, white);
}

TEST(Palette, ListsTheMainColors) {
    const TestFolder folder;
    const fs::path photo = folder.path / "photo.jpg";
    const auto stripes = [](int x, int) {
        const Color colors[] = {{200, 30, 30}, {200, 30, 30}, {200, 30, 30},
                                {30, 30, 200}, {30, 30, 200}, {210, 210, 210}};
        return colors[x / 100];
    };
    paint_picture(photo, {600, 300}, stripes);
    const auto palette = picture_palette(photo);
    ASSERT_EQ(palette.size(), 3U);
    const Color expected[] = {{200, 30, 30}, {30, 30, 200}, {210, 210, 210}};
    for (std::size_t i = 0; i < 3; ++i) {
        const auto [red, green, blue] = parse_hex_color(palette[i]);
        EXPECT_NEAR(red, expected[i].red, 4);
        EXPECT_NEAR(green, expected[i].green, 4);
        EXPECT_NEAR(blue, expected[i].blue, 4);
    }
    EXPECT_TRUE(picture_palette(folder.path / "gone.jpg").empty());
}

}  // namespace
}  // namespace pictures

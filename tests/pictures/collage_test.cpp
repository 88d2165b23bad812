#include "pictures/collage.h"

#include "painted.h"

namespace pictures {

void PrintTo(const Cell& cell, std::ostream* stream) {
    *stream << cell.left << ',' << cell.top << ' ' << cell.size.width << 'x' << cell.size.height;
}

namespace {

namespace fs = std::filesystem;

TEST(Collage, HasACellForEachPhoto) {
    const Size square{1080, 1080};
    const Size portrait{1080, 1920};
    const Size landscape{1920, 1080};
    struct {
        const char* layout;
        int photos;
        Size board;
        std::vector<Cell> cells;
    } const cases[] = {
        {"row", 3, square, {{0, 0, {352, 1080}}, {364, 0, {352, 1080}}, {728, 0, {352, 1080}}}},
        {"column", 2, landscape, {{0, 0, {1920, 534}}, {0, 546, {1920, 534}}}},
        {"grid", 2, portrait, {{0, 0, {1080, 954}}, {0, 966, {1080, 954}}}},
        {"grid", 3, square, {{0, 0, {534, 534}}, {546, 0, {534, 534}}, {0, 546, {1080, 534}}}},
        {"grid",
         5,
         portrait,
         {{0, 0, {534, 632}},
          {546, 0, {534, 632}},
          {0, 644, {534, 632}},
          {546, 644, {534, 632}},
          {0, 1288, {1080, 632}}}},
        {"hero", 3, square, {{0, 0, {1080, 640}}, {0, 652, {534, 428}}, {546, 652, {534, 428}}}},
        {"hero", 2, landscape, {{0, 0, {1144, 1080}}, {1156, 0, {764, 1080}}}},
        {"before-after", 2, portrait, {{0, 0, {1080, 954}}, {0, 966, {1080, 954}}}},
        {"before-after", 2, landscape, {{0, 0, {954, 1080}}, {966, 0, {954, 1080}}}},
    };
    for (const auto& [layout, photos, board, cells] : cases)
        EXPECT_EQ(collage_cells(layout, photos, board, 12), cells) << layout << ' ' << photos;
}

TEST(Collage, ShowsThePhotosOnEveryBoard) {
    const TestFolder folder;
    paint_picture(folder.path / "a.jpg", {300, 200}, [](int, int) { return red; });
    paint_picture(folder.path / "b.jpg", {200, 300}, [](int, int) { return blue; });
    const std::vector<fs::path> photos{folder.path / "a.jpg", folder.path / "b.jpg"};
    const std::vector<Output> boards{{folder.path / "wide.jpg", {400, 200}},
                                     {folder.path / "high.jpg", {200, 400}}};
    build_collage(photos, boards, {{"layout", "before-after"}, {"gap", 100}, {"background", "#808080"}});
    const Picture wide = read_pixels(boards[0].file);
    expect_color(wide, 150, 100, red);
    expect_color(wide, 200, 100, grey);  // gaps have at most 60 pixels
    expect_color(wide, 250, 100, blue);
    const Picture high = read_pixels(boards[1].file);
    expect_color(high, 100, 150, red);
    expect_color(high, 100, 200, grey);
    expect_color(high, 100, 250, blue);
}

TEST(Collage, IsValidatedBeforeWriting) {
    const TestFolder folder;
    const std::vector<fs::path> photos(3, fs::path{TEST_FILES} / "plain.jpg");
    const fs::path board = folder.path / "board.jpg";
    const std::pair<Json, const char*> cases[] = {
        {{{"layout", "Grid"}}, "Choose collage layout grid, hero, row, column or before-after"},
        {{{"layout", "before-after"}},
         "before-after needs exactly 2 photos: the first is 'before', the second 'after'"},
        {{{"background", "white"}}, "Use a colour like #ffffff"},
    };
    for (const auto& [options, sentence] : cases)
        EXPECT_EQ(failure_of([&] { build_collage(photos, {{board, {90, 90}}}, options); }), sentence);
    EXPECT_EQ(failure_of([&] {
                  build_collage({photos[0], folder.path / "gone.jpg"}, {{board, {90, 90}}}, nullptr);
              }),
              "Cannot open picture");
    EXPECT_FALSE(fs::exists(board));
    build_collage(photos, {{board, {90, 90}}}, {{"layout", 5}, {"gap", 7.5}});
    EXPECT_TRUE(fs::exists(board));
}

}  // namespace
}  // namespace pictures

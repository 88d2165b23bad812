#include "vision/pictures.h"

#include <gmock/gmock.h>

#include "base/time.h"
#include "pictures/convert.h"
#include "pictures/painted.h"
#include "vision/boards.h"
#include "vision/views.h"

using namespace vision;
namespace fs = std::filesystem;
using testing::ElementsAre;

namespace {

std::string photo(pictures::Size size, const pictures::Paint& colors) {
    const TestFolder folder;
    pictures::paint_picture(folder.path / "photo.jpg", size, colors);
    return base::read_file(folder.path / "photo.jpg", max_picture_bytes);
}

pictures::Paint single_color(pictures::Color color) {
    return [=](int, int) { return color; };
}

std::size_t files_in(const fs::path& profile) {
    return base::entries_of(profile / "vision").size();
}

}  // namespace

TEST(BoardPictures, AreValidatedBeforeSaving) {
    const TestFolder profile;
    const std::string png{"\x89PNG\r\n\x1A\n"};
    // A small file that declares 60,000 x 60,000 pixels.
    const std::string bomb = png + std::string("\0\0\0\rIHDR\0\0\xEA\x60\0\0\xEA\x60\x08\x02\0\0\0", 21) +
                             std::string("\xC4\x9E\x1D\x0F", 4);
    const std::pair<std::string, const char*> cases[] = {
        {"", "Each image must be 10 MB or smaller"},
        {png + std::string(max_picture_bytes, ' '), "Each image must be 10 MB or smaller"},
        {"BM and more", "Use a JPEG, PNG, WebP or GIF picture"},
        {std::string("\0\0\0\x1C"
                     "ftypavif",
                     12),
         "Use a JPEG, PNG, WebP or GIF picture"},
        {"RIFF1234WAVE", "This is not a picture Tavrel can show"},
        {"<html>", "This is not a picture Tavrel can show"},
        {png + "garbage", "This picture cannot be opened"},
        {bomb, "This picture cannot be opened"},
    };
    for (const auto& [bytes, reason] : cases)
        EXPECT_EQ(failure_of([&, &given = bytes] { store_board_picture(profile.path, given); }), reason);
    EXPECT_EQ(files_in(profile.path), 0);
}

TEST(BoardPictures, AreReducedIfTheFileIsTooLarge) {
    const TestFolder profile;
    const fs::path file = profile.path / "from-the-camera.jpg";
    base::write_file(file,
                     photo({400, 300}, single_color({200, 30, 30})) + std::string(max_picture_bytes, ' '));
    EXPECT_TRUE(read_board_picture(profile.path, store_picture_file(profile.path, file)));
}

TEST(BoardPictures, AreFoundInDroppedFolders) {
    const TestFolder home;
    const auto in_home = [&](const char* name) { return (home.path / name).string(); };
    for (const char* const name :
         {"trip/b.jpg", "trip/a.PNG", "trip/plan.txt", "trip/.c.jpg", "letters/a.txt"}) {
        fs::create_directories((home.path / name).parent_path());
        base::write_file(home.path / name, "x");
    }
    EXPECT_THAT(expand_dropped_folders({in_home("trip/plan.txt"), in_home("trip"), in_home("letters")}),
                ElementsAre(in_home("trip/plan.txt"), in_home("trip/a.PNG"), in_home("trip/b.jpg"),
                            in_home("letters")));
    EXPECT_EQ(failure_of([&] { store_picture_file(home.path, in_home("letters")); }),
              "This is not a picture Tavrel can show");
}

TEST(BoardPictures, AreAddedToTheirCardsWithSizeAndColors) {
    TestWorkspace test;
    const fs::path& profile = test.folder.path;
    const std::string name = store_board_picture(profile, photo({2400, 1200}, single_color({200, 30, 30})));
    Json board = save_board(*test.lock(), {{"name", "Garden"}});
    const Json card = save_board_card(*test.lock(), board["id"].get<std::string>(),
                                      build_image_card(profile, name, {{"title", "Pond"}}));
    EXPECT_EQ(card["palette"], Json::array({"#c81e1e"}));

    board = board_for_page(*load_board(*test.lock(), board["id"].get<std::string>()), profile);
    EXPECT_THAT(board["palette"].get<std::vector<std::string>>(), ElementsAre("#c81e1e"));
    const Json& shown = board["cards"][0];
    EXPECT_EQ(shown["src"], (profile / "vision" / name).string());
    EXPECT_EQ(pictures::picture_size(shown["thumb"].get<std::string>()), (pictures::Size{2000, 1000}));
    EXPECT_EQ(shown["width"], 2 * shown["height"].get<int>());

    // Migration: boards of earlier versions have no small pictures.
    const fs::path small = profile / "vision" / small_picture_name(name);
    fs::remove(small);
    EXPECT_TRUE(read_board_picture(profile, small.filename().string()));
    EXPECT_EQ(pictures::picture_size(small), (pictures::Size{480, 240}));
    fs::remove(shown["thumb"].get<std::string>());
    EXPECT_EQ(card_with_picture_paths(card, profile)["thumb"], shown["src"]);

    base::write_file(profile / "secret.jpg", "mine");
    fs::create_symlink(profile / "secret.jpg", profile / "vision" / "a.jpg");
    EXPECT_FALSE(read_board_picture(profile, "../secret.jpg"));
    EXPECT_FALSE(read_board_picture(profile, "a.jpg"));
}

TEST(BoardPictures, AreRemovedWithTheirLastCard) {
    TestWorkspace test;
    const fs::path& profile = test.folder.path;
    const std::string name = store_board_picture(profile, photo({30, 20}, single_color(pictures::grey)));
    base::write_file(profile / "other.jpg", "mine");
    const auto db = test.lock();
    std::vector<std::string> boards;
    for (const char* const board : {"Trip", "Home"}) {
        boards.push_back(save_board(*db, {{"name", board}})["id"]);
        save_board_card(*db, boards.back(), {{"kind", "image"}, {"image", name}});
    }
    release_orphan_pictures(*db, profile, delete_board(*db, boards[0]));
    EXPECT_EQ(files_in(profile), 3);

    // Pictures without a card, left by a killed app. A picture of today may still get its card.
    const std::string orphan = store_board_picture(profile, photo({30, 20}, single_color(pictures::grey)));
    const std::string new_one = store_board_picture(profile, photo({30, 20}, single_color(pictures::grey)));
    for (const std::string& old : {name, orphan})
        fs::last_write_time(profile / "vision" / old,
                            fs::file_time_type::clock::now() - std::chrono::days{2});
    release_leftover_pictures(*db, profile);
    EXPECT_FALSE(read_board_picture(profile, orphan));
    EXPECT_TRUE(read_board_picture(profile, name));
    release_orphan_pictures(*db, profile, {new_one});
    EXPECT_EQ(files_in(profile), 3);

    const std::string card = (*load_board(*db, boards[1]))["cards"][0]["id"];
    std::vector<std::string> released = delete_card(*db, boards[1], card);
    released.emplace_back("../other.jpg");
    release_orphan_pictures(*db, profile, released);
    EXPECT_EQ(files_in(profile), 0);
    EXPECT_TRUE(fs::exists(profile / "other.jpg"));

    // A page that still has the removed card doesn't bring its picture back.
    card_with_picture_paths({{"kind", "image"}, {"image", name}}, profile);
    EXPECT_EQ(files_in(profile), 0);

    // After a restart, a restored copy of the workspace may still have the card, and its picture comes back.
    const fs::path removed = profile / "vision-removed";
    fs::rename(removed / name, removed / "earlier.png");
    card_with_picture_paths({{"kind", "image"}, {"image", "earlier.png"}}, profile);
    EXPECT_TRUE(read_board_picture(profile, "earlier.png"));
    EXPECT_TRUE(read_board_picture(profile, "earliers.jpg"));
}

TEST(CardOfTheDay, ComesFromDailyBoardsAndChangesEachDay) {
    const auto board = [](const char* name, bool daily, const Json& cards) {
        return std::make_shared<const Json>(
            Json{{"id", name}, {"name", name}, {"daily", daily}, {"cards", cards}});
    };
    const Json goals{{{"kind", "goal"}, {"title", "A"}},
                     {{"kind", "link"}, {"title", "no"}},
                     {{"kind", "word"}, {"title", "B"}},
                     {{"kind", "quote"}, {"title", "C"}}};
    const std::vector<store::Record> boards{board("Other", false, goals), board("Mine", true, goals)};
    base::TestClock clock{20'000 * 86'400 + 5};
    const Json today = pick_card_of_the_day(boards, {});
    EXPECT_EQ(today["board"], (Json{{"id", "Mine"}, {"name", "Mine"}}));
    EXPECT_EQ(today["card"]["title"], "C");
    clock.advance(86'400);
    EXPECT_EQ(pick_card_of_the_day(boards, {})["card"]["title"], "A");
    EXPECT_EQ(pick_card_of_the_day({board("Links", true, {{{"kind", "link"}}})}, {}), nullptr);
}

TEST(Boards, AreSummarizedForTheList) {
    const Json cards{{{"kind", "image"}, {"image", "a.jpg"}},
                     {{"kind", "goal"}},
                     {{"kind", "image"}, {"image", "https://a.example/b.jpg"}},
                     {{"kind", "colors"}, {"colors", {"#ffffff"}}},
                     7};
    const Json summary =
        summarize_boards({std::make_shared<const Json>(Json{{"id", "b"}, {"cards", cards}})}, "/p");
    EXPECT_EQ(summary[0], (Json{{"id", "b"},
                                {"name", nullptr},
                                {"projectIds", nullptr},
                                {"agentIds", nullptr},
                                {"daily", nullptr},
                                {"template", nullptr},
                                {"updatedAt", nullptr},
                                {"count", 5},
                                {"goals", 1},
                                {"covers", {"/p/vision/a.jpg", nullptr}},
                                {"colors", {"#ffffff"}}}));
}

#include "vision/boards.h"

#include <csignal>
#include <gmock/gmock.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/text.h"
#include "base/time.h"
#include "store/failure_of.h"
#include "store/test_workspace.h"
#include "vision/rules.h"

using namespace vision;
using store::Connection;
using testing::ElementsAre;

namespace {

std::vector<std::string> titles(const Json& board) {
    std::vector<std::string> all;
    for (const Json& card : board["cards"])
        all.emplace_back(base::text(card, "title"));
    return all;
}

std::string new_board(Connection& db, const char* name, int cards = 0) {
    Json board = save_board(db, {{"name", name}});
    for (int i = 0; i < cards; ++i)
        board["cards"].push_back({{"id", new_short_id()}, {"kind", "word"}, {"title", std::to_string(i)}});
    return store_board(db, board)["id"];
}

std::string id_of(Connection& db, const std::string& board, const char* title) {
    for (const Json& card : (*load_board(db, board))["cards"])
        if (card["title"] == title) return card["id"];
    return {};
}

}  // namespace

TEST(Boards, KeepMembersThatARequestOmits) {
    TestWorkspace test;
    const auto db = test.lock();
    store::save_record(*db, store::Table::agents, {{"id", "gardener"}});
    const base::TestClock clock{1'800'000'000};
    const Json board = save_board(*db, {{"name", " Garden\tbehind\nthe shop "},
                                        {"agentIds", {"nobody", "gardener", 7}},
                                        {"cards", {{{"title", "Pond"}, {"id", "mine"}}}}});
    EXPECT_EQ(board["name"], "Gardenbehind\nthe shop");
    EXPECT_EQ(board["agentIds"], Json::array({"gardener"}));
    EXPECT_NE(board["cards"][0]["id"], "mine");

    const std::string number = board["id"].get<std::string>().substr(board_id_prefix.size());
    const Json styled =
        save_board(*db, {{"id", number}, {"style", "wild"}, {"view", "collage"}, {"daily", "yes"}});
    Json expected = board;
    expected.update({{"style", "wild"}, {"styleCards", 1}, {"view", "collage"}});
    EXPECT_EQ(styled, expected);
    EXPECT_EQ(*load_board(*db, number), styled);

    EXPECT_EQ(failure_of([&] {
                  save_board(*db, {{"id", number}, {"name", "\x01 \x01"}});
              }),
              "Give the board a name");
    EXPECT_EQ(failure_of([&] { load_board(*db, "000000000000"); }), "This board no longer exists");
}

TEST(Boards, AreLimitedInNumberAndSize) {
    TestWorkspace test;
    const auto db = test.lock();
    const std::string full = new_board(*db, "Full", 400);
    const std::string nearly = new_board(*db, "Nearly full", 399);
    const std::string card = id_of(*db, full, "7");
    EXPECT_EQ(failure_of([&] {
                  save_board_card(*db, full, {{"title", "One more"}});
              }),
              "This board is full; start another one");
    EXPECT_EQ(save_board_card(*db, full, {{"id", card}, {"title", "Seven"}})["kind"], "word");
    move_card(*db, full, nearly, card);
    EXPECT_EQ(failure_of([&] { move_card(*db, full, nearly, id_of(*db, full, "8")); }), "That board is full");
    for (int i = 0; i < 98; ++i)
        new_board(*db, "Another");
    EXPECT_EQ(failure_of([&] { new_board(*db, "Too many"); }),
              "You have the most boards Tavrel keeps; remove one first");
}

TEST(Boards, SaveTheOrderAndPositionsOfCards) {
    TestWorkspace test;
    const auto db = test.lock();
    const std::string trip = new_board(*db, "Trip", 4);
    const std::string home = new_board(*db, "Home");
    const std::string second = id_of(*db, trip, "2");
    const std::string first = id_of(*db, trip, "0");
    reorder_cards(*db, trip, {second, "unknown", first, second});
    EXPECT_THAT(titles(*load_board(*db, trip)), ElementsAre("2", "0", "1", "3"));

    save_card_positions(
        *db, trip,
        {{{"id", first}, {"x", 150}, {"y", -3}, {"w", "wide"}, {"rot", 12}, {"boardWidth", 2200}}, 5});
    const Json laid = (*load_board(*db, trip))["cards"][1];
    EXPECT_EQ(laid["x"], 100.0);
    EXPECT_EQ(laid["y"], 0.0);
    EXPECT_EQ(laid["rot"], 8.0);
    EXPECT_EQ(laid["boardWidth"], 2200.0);
    EXPECT_FALSE(laid.contains("w"));

    move_card(*db, trip, home, first);
    EXPECT_EQ((*load_board(*db, home))["cards"],
              Json::array({{{"id", first}, {"kind", "word"}, {"title", "0"}}}));
    move_card(*db, trip, trip, second);
    EXPECT_THAT(titles(*load_board(*db, trip)), ElementsAre("1", "3", "2"));
    EXPECT_EQ(failure_of([&] { move_card(*db, trip, home, first); }), "Unknown card");
}

// The app can be killed at any moment while cards move between boards.
TEST(Boards, NeitherLoseNorDuplicateAMovedCardWhenKilled) {
    TestWorkspace test;
    std::string trip;
    std::string home;
    {
        const auto db = test.lock();
        trip = new_board(*db, "Trip", 30);
        home = new_board(*db, "Home", 30);
    }
    for (int kill = 0; kill < 5; ++kill) {
        test.workspace.reset();
        int moved[2];
        ASSERT_EQ(::pipe(moved), 0);
        const pid_t child = ::fork();
        if (child == 0) {
            store::Workspace workspace{test.file()};
            while (true) {
                const auto db = workspace.lock();
                move_card(*db, trip, home, base::text((*load_board(*db, trip))["cards"][0], "id"));
                move_card(*db, home, trip, base::text((*load_board(*db, home))["cards"][0], "id"));
                (void)!::write(moved[1], "x", 1);
            }
        }
        char byte = 0;
        ASSERT_EQ(::read(moved[0], &byte, 1), 1);
        std::this_thread::sleep_for(std::chrono::milliseconds{7 * kill + 1});
        ::kill(child, SIGKILL);
        ::waitpid(child, nullptr, 0);
        ::close(moved[0]);
        ::close(moved[1]);

        test.reopen();
        const auto db = test.lock();
        std::set<std::string> ids;
        std::size_t cards = 0;
        for (const std::string& board : {trip, home}) {
            for (const Json& card : (*load_board(*db, board))["cards"]) {
                ids.insert(card["id"]);
                ++cards;
            }
        }
        EXPECT_EQ(ids.size(), 60);
        EXPECT_EQ(cards, 60);
    }
}

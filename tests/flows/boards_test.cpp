#include "flows/end_to_end.h"
#include "pictures/painted.h"
#include "standins/redirects.h"

using namespace testing;

namespace {

// A user with a board for a trip, and an agent that adds cards to it.
class BoardTest : public EndToEndTest {
  protected:
    BoardTest() {
        standins::redirect("https://api.openverse.org", web.address());
        standins::redirect("https://lake.example", web.address());
        pictures::paint_picture(home.path / "lake.jpg", {900, 600}, [](int, int) { return pictures::blue; });
        const std::string photo = base::read_file(home.path / "lake.jpg", 1 << 20);
        web.on("/lake.jpg", {net::make_response("image/jpeg", photo)});
        web.on("/v1/images/", {{"results", {{{"url", "https://lake.example/lake.jpg"}}}}});
        open_tavrel();
        connect_claude();
        board = boards("saveBoard", {{"name", "Trip to the lake"}})["id"];
        own_card = boards("saveCard", {{"boardId", board}, {"card", {{"title", "Take the tent"}}}});
    }
    Json boards(const char* action, const Json& payload) {
        return tavrel->call("vision_action", {{"action", action}, {"payload", payload}});
    }
    static std::string uses(const char* tool, const Json& arguments) {
        return std::string{"use tavrel_vision "} + tool + " " + arguments.dump() + "\n";
    }
    // Waits until the board has this many cards and returns it.
    Json wait_for_cards(std::size_t cards) {
        Json shown;
        const auto is_filled = [&] {
            shown = boards("board", {{"id", board}});
            return shown["cards"].size() >= cards;
        };
        wait_until(is_filled, "cards on the board");
        return shown;
    }

    standins::Service web;
    std::string board;
    Json own_card;
};

}  // namespace

TEST_F(BoardTest, AnAgentAddsCardsWithoutChangingTheUsers) {
    script_claude(uses("read_board", {{"board", "trip to the lake"}}) +
                  uses("search_photos", {{"query", "lake"}}) +
                  uses("add_card", {{"board", "Trip to the lake"},
                                    {"kind", "image"},
                                    {"image_url", "https://lake.example/lake.jpg"},
                                    {"note", "The north shore"},
                                    {"credit", {{"author", "Ann"}, {"license", "BY"}}}}) +
                  uses("add_card", {{"board", "Trip to the lake"},
                                    {"kind", "goal"},
                                    {"title", "Book the boat"},
                                    {"id", own_card["id"]}}) +
                  answer_with("Two cards"));
    const std::string chat = chat_with("ada");
    const Json task = wait_for_end(send_message(chat, "ada", "Fill my board Trip to the lake, please"));
    ASSERT_EQ(task["status"], "completed") << task["error"];
    EXPECT_THAT(recorded("answer")[0].get<std::string>(), HasSubstr("Take the tent"));
    EXPECT_THAT(recorded("answer")[1].get<std::string>(), HasSubstr("https://lake.example/lake.jpg"));

    const Json cards = wait_for_cards(3)["cards"];
    EXPECT_EQ(cards[0], own_card);
    EXPECT_EQ(cards[1]["note"], "The north shore");
    EXPECT_EQ(cards[1]["credit"]["author"], "Ann");
    EXPECT_EQ(cards[1]["width"], 480);
    EXPECT_EQ(cards[2]["title"], "Book the boat");

    script_claude(uses("add_card", {{"board", "Trip to the lake"}, {"kind", "word"}, {"title", "Calm"}}) +
                  answer_with("One more"));
    wait_for_end(send_message(chat, "ada", "And one more"));
    EXPECT_EQ(wait_for_cards(4)["cards"][3]["title"], "Calm");
}

TEST_F(BoardTest, RequestedCardsAreAddedAfterTheAppWasKilled) {
    const std::string slow = "https://lake.example/slow.jpg";
    web.on("/slow.jpg", standins::silent());
    script_claude(uses("add_card", {{"board", "Trip to the lake"}, {"kind", "word"}, {"title", "Calm"}}) +
                  uses("add_card", {{"board", "Trip to the lake"}, {"kind", "image"}, {"image_url", slow}}) +
                  uses("add_card", {{"board", "Trip to the lake"}, {"kind", "word"}, {"title", "Blue"}}) +
                  answer_with("Three"));
    wait_for_end(
        send_message(chat_with("ada"), "ada", "Fill my board Trip to the lake, please, with " + slow));
    wait_for_cards(2);
    tavrel->kill();
    web.on("/slow.jpg", {net::make_response("text/html", "gone", 404)});
    open_tavrel();
    const Json cards = wait_for_cards(3)["cards"];
    EXPECT_EQ(cards[1]["title"], "Calm");
    EXPECT_EQ(cards[2]["title"], "Blue");
    EXPECT_EQ(cards.size(), 3);
}

// Measures work with the maximum number of full boards: many_boards FOLDER
#include "measure.h"
#include "vision/boards.h"
#include "vision/pictures.h"
#include "vision/run_boards.h"
#include "vision/views.h"

namespace {

constexpr int board_count = 100;
constexpr int card_count = 400;
constexpr int other_rows = 5000;

std::string fill(store::Connection& db) {
    store::Savepoint savepoint{db, "fill"};
    for (int i = 0; i < other_rows; ++i)
        store::save_record(db, store::Table::settings,
                           {{"id", "other:" + std::to_string(i)}, {"text", std::string(300, 'x')}});
    std::string last;
    for (int i = 0; i < board_count; ++i) {
        Json board = vision::save_board(db, {{"name", "Board " + std::to_string(i)}});
        for (int card = 0; card < card_count; ++card)
            board["cards"].push_back({{"id", std::to_string(card)},
                                      {"kind", "note"},
                                      {"title", "Card"},
                                      {"palette", {"#0a7f3c", "#ffffff"}},
                                      {"note", std::string(500, 'n')}});
        last = vision::store_board(db, std::move(board))["id"];
    }
    savepoint.release();
    return last;
}

}  // namespace

int main(int count, char** arguments) {
    if (count != 2) return std::puts("many_boards FOLDER"), 2;
    const std::filesystem::path folder = std::filesystem::absolute(arguments[1]);
    bench::use_home_in(folder);
    store::Workspace workspace{folder / "workspace.sqlite3"};
    const std::string board = fill(*workspace.lock());
    const auto repeat = [&](const char* what, int times, const auto& work) {
        std::vector<double> all;
        for (int i = 0; i < times; ++i)
            all.push_back(bench::milliseconds([&] { work(*workspace.lock(), i); }));
        bench::print(what, std::move(all));
    };
    using store::Connection;
    repeat("all boards", 7,
           [&](Connection& db, int) { vision::summarize_boards(vision::read_board_rows(db), folder); });
    repeat("one board", 7,
           [&](Connection& db, int) { vision::board_for_page(*vision::load_board(db, board), folder); });
    repeat("a card is moved", 100, [&](Connection& db, int i) {
        vision::save_card_positions(db, board, {{{"id", std::to_string(i)}, {"x", i}, {"y", 5}}});
    });
    repeat("a card is removed", 7, [&](Connection& db, int i) {
        vision::release_orphan_pictures(db, folder, vision::delete_card(db, board, std::to_string(i)));
    });
    repeat("a run begins", 7, [&](Connection& db, int) {
        vision::list_usable_boards(db, {{"prompt", "What is new on board 7?"}});
    });
}

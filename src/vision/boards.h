#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "store/records.h"

// Boards are settings rows that only these functions write. Whoever calls them holds the workspace's lock
// from the first look at a board to its last change.
namespace vision {

inline constexpr std::string_view board_ids = "vision-board:";

// By the whole id, or what follows its beginning.
store::Record load_board(store::Connection& db, std::string_view id);
Json store_board(store::Connection& db, Json board);
std::vector<store::Record> read_board_rows(store::Connection& db);  // the oldest first

// A new board, or with an `id` the changes of one. Each gives the record as it was stored.
Json save_board(store::Connection& db, const Json& request);
// Takes the place of the card with the same `id`; any other is added. `marks` are the app's own members,
// which nobody can give with the card; null removes one.
Json save_board_card(store::Connection& db, std::string_view board, const Json& card,
                     const Json& marks = Json::object());
// Marks a link to a picture that an agent has named, and that the app fetches when the person says so.
inline constexpr const char* unloaded = "unloaded";

void move_card(store::Connection& db, std::string_view from, std::string_view to, std::string_view card);
void reorder_cards(store::Connection& db, std::string_view board, const std::vector<std::string>& cards);
// Where cards lie on a board with free placement: {id, x, y, w, rot} of each that was moved.
void lay_out_cards(store::Connection& db, std::string_view board, const Json& items);

// They give the names of the pictures that no longer stand there (pictures.h).
std::vector<std::string> delete_card(store::Connection& db, std::string_view board, std::string_view card);
std::vector<std::string> delete_board(store::Connection& db, std::string_view board);

}  // namespace vision
